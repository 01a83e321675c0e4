import type { PickedFile } from './gallery.ts';
import { app } from './channel.ts';

interface FileRequest {
  /** With dots. Systems that can't filter by extension offer all files. */
  readonly extensions: readonly string[];
  /** For the copy. */
  readonly folder: string;
}

export type FilePickerMethods = {
  /** Undefined if the user cancels. */
  pick: (request: FileRequest) => PickedFile | undefined | Promise<PickedFile | undefined>;
};

/** Documents from outside the app. */
export const filePicker = app.channel<FilePickerMethods>('zenva.art/file_picker');
