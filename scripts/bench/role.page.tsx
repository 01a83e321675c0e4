import { createRoot } from 'react-dom/client';
import { connectBrowserHost } from '../../host/browser.ts';
import { signInByPhone } from '../../src/account/testPerson.ts';
import { writeFile } from '../../src/core/files.ts';
import { pages } from '../../src/core/navigation.ts';
import { container } from '../../src/core/state.ts';
import { newMedia } from '../../src/features/role/create/mediaRules.ts';
import { roleEditorControllerProvider } from '../../src/features/role/create/roleEditor.ts';
import { addMedia, applyThreeViewImage, setAvatar } from '../../src/features/role/create/roleMediaEdits.ts';
import { RoleEditorPage } from '../../src/features/role/create/RoleEditorPage.tsx';
import { saveRole } from '../../src/features/role/create/saveRole.ts';
import { AppScreen } from '../../src/ui/AppScreen.tsx';
import '../../src/ui/theme.css';
import { watchFrames } from './frames.ts';
import { paintLayer } from './paintedLayer.ts';

const side = 2048;
const videoSize = 30 * 1024 ** 2;

connectBrowserHost();
await signInByPhone();
document.querySelector<HTMLElement>('#root')!.style.height = '100%';
createRoot(document.querySelector('#root')!).render(<AppScreen />);
const page = pages.push({ content: <RoleEditorPage draftId="bench" /> });
const editor = container.controller(roleEditorControllerProvider({ draftId: 'bench' }));

const photos: string[] = [];
for (let index = 0; index < 12; index += 1) {
  photos.push(`/temporary/bench/${index}.png`);
  await writeFile(photos[index]!, await paintLayer(side, index));
}
const video = '/temporary/bench/video.mp4';
await writeFile(video, new Blob(['....ftypisom', new Uint8Array(videoSize)]));
await addMedia(editor, [
  ...photos.map((path) => newMedia(path, 'studio')),
  { ...newMedia(video, 'upload'), type: 'video', cover: photos[0]! },
]);
await setAvatar(editor, photos[0]!);
await applyThreeViewImage(editor, photos[1]!, 'studio');
editor.change({ name: '白菜', intro: '爱下雨天的猫' });

async function save() {
  return watchFrames(async () => {
    await saveRole(editor, page);
    if (page.isOpen) throw new Error('The role could not be saved');
  });
}

Object.assign(window, { save });
