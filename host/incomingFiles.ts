import { openTemporaryFolder } from '../src/core/files.ts';
import type { ChannelEnd } from '../src/core/host/channel.ts';
import type { IncomingFileCalls, IncomingFileNotices, OpenedFile } from '../src/core/host/incomingFiles.ts';
import { keepCopy } from './chooseFiles.ts';

/** Browsers pass files to the installed app this way. */
interface LaunchQueue {
  setConsumer(consumer: (launch: { readonly files?: readonly FileSystemFileHandle[] }) => void): void;
}

export function answerIncomingFiles(host: ChannelEnd): void {
  const channel = host.channel<IncomingFileNotices, IncomingFileCalls>('zenva.art/incoming_file');
  let isAsked = false;
  let pending: OpenedFile | undefined;
  const receive = async (handle: FileSystemFileHandle) => {
    // The app deletes the file, so it gets a copy.
    const folder = await openTemporaryFolder();
    const file = await keepCopy(await handle.getFile(), folder.path);
    if (isAsked) await channel.call('onIncomingFile', file);
    else pending = file;
  };
  const { launchQueue } = globalThis as { readonly launchQueue?: LaunchQueue };
  launchQueue?.setConsumer(({ files = [] }) => {
    for (const handle of files)
      receive(handle).catch((error: unknown) => console.error('[系统打开文件]', error));
  });
  channel.answer({
    getPending: () => {
      isAsked = true;
      return pending;
    },
  });
}
