import { app } from './channel.ts';

/** A file that another app has handed over; ours to remove. */
export interface OpenedFile {
  readonly path: string;
  /** As the other app names it. */
  readonly name?: string | undefined;
}

export type IncomingFileCalls = {
  /** The file that the app was started with. */
  getPending: () => OpenedFile | undefined;
};
export type IncomingFileNotices = {
  /** One that comes while it runs. */
  onIncomingFile: (file: OpenedFile) => void;
};

/** Files that people open with this app. */
export const incomingFiles = app.channel<IncomingFileCalls, IncomingFileNotices>('zenva.art/incoming_file');
