import type { PickedFile } from './gallery.ts';
import { app } from './channel.ts';

interface FileRequest {
  /** With their dots. Systems that can't tell them offer every file. */
  readonly extensions: readonly string[];
  /** Where the copy goes. */
  readonly folder: string;
}

export type FilePickerMethods = {
  /** Nothing where the person chooses nothing. */
  pick: (request: FileRequest) => PickedFile | undefined | Promise<PickedFile | undefined>;
};

/** The documents that people keep outside the app. */
export const filePicker = app.channel<FilePickerMethods>('zenva.art/file_picker');
