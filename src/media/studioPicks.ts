import { pageLink } from '../core/navigation.ts';

/* Opens the studio's selection page, which is in a higher layer. */

export interface LibraryPick {
  readonly canvasId: string;
  /** A full-size picture of the canvas. */
  readonly path: string;
  readonly title: string;
  readonly width: number;
  readonly height: number;
  /** Pictures from the studio always count as made with AI. */
  readonly isZenvaAi: boolean;
}

/** A picture for a post: from the studio, or just a file from the album. */
export type PickedPicture = Pick<LibraryPick, 'path'> & Partial<LibraryPick>;

export interface LibraryRequest {
  readonly maxCount: number;
  /** Choosing another canvas replaces the first. */
  readonly isSingle?: boolean;
}

/** Without a request, the chosen pictures start a new post. */
export const librarySelectPage = pageLink<LibraryRequest, readonly LibraryPick[]>('/publish/library-select');

/** Lets the user choose canvases in the studio. Resolves to an empty list if they go back. */
export async function pickFromStudio(request: LibraryRequest): Promise<readonly LibraryPick[]> {
  return (await librarySelectPage.open({}, request)) ?? [];
}
