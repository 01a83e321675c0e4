import { openLocation } from '../core/navigation.ts';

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

export interface LibraryRequest {
  readonly maxCount: number;
  /** A second tap takes the place of the first. */
  readonly isSingle?: boolean;
}

/** Opens the studio for choosing; nothing where the person goes back. */
export async function pickFromStudio(request: LibraryRequest): Promise<readonly LibraryPick[]> {
  const picks = await openLocation('/publish/library-select', request);
  return (picks as readonly LibraryPick[] | undefined) ?? [];
}
