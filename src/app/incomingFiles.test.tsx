import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { fileExists, folders, joinPath, writeFile } from '../core/files.ts';
import { app, ChannelEnd } from '../core/host/channel.ts';
import type { IncomingFileCalls, IncomingFileNotices, OpenedFile } from '../core/host/incomingFiles.ts';
import { NoticeSlot } from '../ui/notices.tsx';
import { IncomingFileService } from './incomingFiles.ts';

async function given(name: string, extension = 'bin'): Promise<OpenedFile> {
  const path = joinPath(folders.temporary, `${crypto.randomUUID()}.${extension}`);
  await writeFile(path, 'x');
  return { path, name };
}

test('a file that can’t be opened is refused with a message, and removed', async () => {
  const host = new ChannelEnd();
  host.connect(app);
  app.connect(host);
  const channel = host.channel<IncomingFileNotices, IncomingFileCalls>('zenva.art/incoming_file');
  const first = await given('画', 'ZENVA');
  channel.answer({ getPending: () => first });
  const screen = await render(<NoticeSlot />);
  await IncomingFileService.init();
  await expect.element(screen.getByText('请先登录后再打开文件')).toBeInTheDocument();
  const second = await given('画.png');
  await channel.call('onIncomingFile', second);
  await expect.element(screen.getByText('无法识别的文件类型')).toBeInTheDocument();
  for (const { path } of [first, second]) await expect.poll(() => fileExists(path)).toBe(false);
});
