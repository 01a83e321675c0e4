import { pageLink } from '../core/navigation.ts';

/* The studio lies in a layer above: this is what its page for choosing is opened with, and what it answers. */

export interface LibraryPick {
  readonly canvasId: string;
  /** A picture of the canvas at its full size. */
  readonly path: string;
  readonly title: string;
  readonly width: number;
  readonly height: number;
  /** Whatever comes from the studio counts as made with an AI. */
  readonly isZenvaAi: boolean;
}

/** A picture for a post: from the studio, or just a file from the album. */
export type PickedPicture = Pick<LibraryPick, 'path'> & Partial<LibraryPick>;

export interface LibraryRequest {
  readonly maxCount: number;
  /** A second tap takes the place of the first. */
  readonly isSingle?: boolean;
}

/** Without a request, the chosen pictures begin a new post. */
export const librarySelectPage = pageLink<LibraryRequest, readonly LibraryPick[]>('/publish/library-select');

/** Lets the person choose canvases in the studio. Empty if they go back. */
export async function pickFromStudio(request: LibraryRequest): Promise<readonly LibraryPick[]> {
  return (await librarySelectPage.open({}, request)) ?? [];
}
