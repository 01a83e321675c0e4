import { app } from './channel.ts';

/** A copy of a file that another app has passed on. The app deletes it. */
export interface OpenedFile {
  readonly path: string;
  /** The original name. */
  readonly name?: string | undefined;
}

export type IncomingFileCalls = {
  /** The file that has started the app. */
  getPending: () => OpenedFile | undefined;
};
export type IncomingFileNotices = {
  /** A file that arrives while the app runs. */
  onIncomingFile: (file: OpenedFile) => void;
};

/** Files that users open with this app. */
export const incomingFiles = app.channel<IncomingFileCalls, IncomingFileNotices>('zenva.art/incoming_file');
