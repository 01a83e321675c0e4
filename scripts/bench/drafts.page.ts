import { signInByPhone } from '../../src/account/testPerson.ts';
import { authControllerProvider, currentUserIdProvider } from '../../src/account/session/authController.ts';
import {
  emptyPost,
  imagesOf,
  DraftStorage,
  readDraftPayload,
  toDraftPayload,
} from '../../src/community/works/post.ts';
import { folders, joinPath, readText, writeFile } from '../../src/core/files.ts';
import { container } from '../../src/core/state.ts';

/* Edits a post without the editor. The title is the number of the last change; each picture contains the change that added it. */

const pictureOf = (version: number) => `${version} `.repeat(100_000);

/** Resumes the draft of the previous tab, or starts one. */
async function open() {
  await container.ready(authControllerProvider);
  if (container.read(currentUserIdProvider) === undefined) await signInByPhone();
  const [[draft, content] = []] = await DraftStorage.takeUnfinished();
  const post = content ? readDraftPayload(content) : emptyPost;
  return { draft: draft ?? (await DraftStorage.open())!, post };
}

export const drafts = {
  /** Edits until the tab is killed, and reports each change that was saved. */
  async write(tell: (version: number) => Promise<void>): Promise<void> {
    let { draft, post } = await open();
    for (let version = Number(post.title) + 1; ; version += 1) {
      const path = joinPath(folders.temporary, 'drafts', 'picture.jpg');
      await writeFile(path, pictureOf(version));
      const picture = {
        type: 'image',
        id: String(version),
        imagePath: await draft.keepFile(path),
        coverWidth: version,
        isZenvaAi: false,
        isFromStudio: false,
      } as const;
      post = { ...post, title: String(version), blocks: [...post.blocks.slice(-4), picture] };
      draft.write(toDraftPayload(post));
      if (Math.random() < 0.3) {
        await draft.flush();
        await tell(version);
      }
    }
  },

  /** The last saved change, and what is wrong with the draft. */
  async look(): Promise<{ readonly version: number; readonly problem: string | undefined }> {
    const { draft, post } = await open();
    const texts = await Promise.all(imagesOf(post).map(({ imagePath }) => readText(imagePath)));
    const isWhole = imagesOf(post).every(({ coverWidth }, index) => texts[index] === pictureOf(coverWidth!));
    const isLast = post.title === '' || imagesOf(post).at(-1)?.coverWidth === Number(post.title);
    await draft.leave();
    return { version: Number(post.title), problem: isWhole && isLast ? undefined : 'A picture is wrong' };
  },
};

Object.assign(globalThis, { drafts });
