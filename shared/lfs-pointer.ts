/** The first line of a Git LFS pointer file, without its line ending. */
export const LFS_POINTER_VERSION = "version https://git-lfs.github.com/spec/v1";
