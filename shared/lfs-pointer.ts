/** The first line of a file that stands for content kept elsewhere by Git LFS. Its line end is not part of it. */
export const LFS_POINTER_VERSION = "version https://git-lfs.github.com/spec/v1";
