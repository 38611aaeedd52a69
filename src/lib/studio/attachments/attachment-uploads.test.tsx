import {expect, onTestFinished, test, vi} from "vitest";
import {ATTACHMENT_LIMITS} from "#shared/attachment-limits.ts";
import {textOf} from "#shared/service/fields.ts";
import {type FakeRoutes, fakeService} from "#src/testing/fake-service.ts";
import {signIn} from "#src/testing/render-signed-in.tsx";
import {readAttachmentDrafts, resetAttachmentDrafts, updateAttachmentDrafts} from "./attachment-drafts.ts";
import {formatAttachmentSize, makeImagePreview} from "./attachment-files.ts";
import {createAttachmentUploads} from "./attachment-uploads.ts";

const UPLOAD = "POST /rooms/r/attachments";
const {fileBytes, totalBytes} = ATTACHMENT_LIMITS;

const file = (size: number, name = "notes.txt") => new File([new Uint8Array(size)], name);
const accept = (body: unknown) => ({id: textOf(body, "id"), name: textOf(body, "name"), size: 1});
const drafts = () => readAttachmentDrafts("key");

function setUp(routes: FakeRoutes = {[UPLOAD]: accept}) {
  signIn();
  onTestFinished(resetAttachmentDrafts);
  const callbacks = {onChange: vi.fn(), onError: vi.fn()};
  const uploads = createAttachmentUploads({draftKey: "key", projectId: "r", token: "token", ...callbacks});
  return {...uploads, ...callbacks, requests: fakeService(routes)};
}

test.each([
  {held: [1, 1, 1, 1, 1, 1], added: [1, 1], error: undefined},
  {held: [1, 1, 1, 1, 1, 1], added: [1, 1, 1], error: "Attach up to eight files at a time."},
  {held: [], added: [1, 0], error: "Choose non-empty files up to 10 MB each."},
  {held: [], added: [fileBytes + 1], error: "Choose non-empty files up to 10 MB each."},
  {held: [totalBytes - fileBytes], added: [fileBytes], error: undefined},
  {held: [totalBytes - 1], added: [2], error: "Keep attachments under 25 MB per message."},
])("adding sizes $added to $held: $error", async ({held, added, error}) => {
  const {add, onChange, onError} = setUp();
  updateAttachmentDrafts("key", () => held.map((size, index) => ({id: `${index}`, name: "held", size})));
  await add(added.map(size => file(size)));
  expect(onError.mock.calls).toEqual(error ? [[error]] : []);
  expect(onChange).toHaveBeenCalledTimes(error ? 0 : 1);
  expect(drafts()).toHaveLength(held.length + (error ? 0 : added.length));
});

test("a failed upload marks its draft, the next file still uploads, and only finished uploads survive a reload", async () => {
  const upload = vi.fn<(body: unknown) => unknown>(accept).mockReturnValueOnce(500);
  const {add} = setUp({[UPLOAD]: upload});
  await add([file(1), new File(["hi"], "")]);
  expect(drafts().map(({error}) => error)).toEqual(["Request failed (500). Try again.", undefined]);
  const name = "Pasted image.png";
  expect(upload).toHaveBeenLastCalledWith({
    id: drafts()[1]?.id,
    name,
    mimeType: "application/octet-stream",
    data: "aGk=",
  });
  resetAttachmentDrafts();
  expect(drafts()).toMatchObject([{name}]);
});

test("removing a file deletes it on the service, also when its upload finishes later", async () => {
  const gate = Promise.withResolvers<void>();
  const {add, remove, requests} = setUp({[UPLOAD]: body => gate.promise.then(() => accept(body))});
  const added = add([file(1), file(2)]);
  const [first = "", second = ""] = drafts().map(({id}) => id);
  await expect.poll(() => requests).toEqual([UPLOAD]);
  remove(first);
  gate.resolve();
  await added;
  remove(second);
  expect(drafts()).toEqual([]);
  await expect
    .poll(() => requests.filter(request => request !== UPLOAD))
    .toEqual([first, second].map(id => `DELETE /rooms/r/attachments/${id}`));
});

function png(width: number, height: number, paint?: (context: OffscreenCanvasRenderingContext2D) => void) {
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext("2d");
  if (context) paint?.(context);
  return canvas.convertToBlob();
}

test.each([
  [4000, 1000, 1024, 256],
  [600, 400, 600, 400],
  [3000, 1, 1024, 1],
])("a transparent %i × %i image gets a white %i × %i preview", async (width, height, ...expected) => {
  const image = new Image();
  image.src = (await makeImagePreview(await png(width, height))) ?? "";
  await image.decode();
  expect([image.naturalWidth, image.naturalHeight]).toEqual(expected);
  const context = new OffscreenCanvas(1, 1).getContext("2d");
  context?.drawImage(image, 0, 0);
  expect([...(context?.getImageData(0, 0, 1, 1).data ?? [])]).toEqual([255, 255, 255, 255]);
});

test("encodes a large preview again at a lower quality, and rejects it if it stays too large", async () => {
  const image = await png(1, 1);
  const lengths = [320_000, 350_000, 400_000, 350_001];
  const encode = vi
    .spyOn(HTMLCanvasElement.prototype, "toDataURL")
    .mockImplementation(() => "x".repeat(lengths.shift() ?? 0));
  onTestFinished(() => encode.mockRestore());
  expect(await makeImagePreview(image)).toHaveLength(350_000);
  expect(encode.mock.calls.map(([, quality]) => quality)).toEqual([0.8, 0.45]);
  await expect(makeImagePreview(image)).rejects.toThrow("This image is too detailed. Try a smaller image.");
});

test("formats sizes", () => {
  expect([1023, 1_048_575, 1_572_864].map(formatAttachmentSize)).toEqual(["1 KB", "1024 KB", "1.5 MB"]);
});
