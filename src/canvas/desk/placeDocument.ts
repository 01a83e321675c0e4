import { distance, type Size } from '../../core/pixels/geometry.ts';
import type { Viewport } from './viewport.ts';
import type { Layout } from '../../ui/theme.ts';

/** The centre and the width of a document, in logical pixels. */
export interface DocumentPlace {
  readonly x: number;
  readonly y: number;
  readonly width: number;
}

/** The space that panels take at the edges of the screen, in pixels. */
export interface PanelInsets {
  readonly left: number;
  readonly right: number;
}

/** In pixels. Between panels, people need at least this much to draw. */
const leastWidth = 220;

/** Fits the document into the space that tools and panels leave. */
export function placeDocument(
  { width, height, isExpanded }: Layout,
  document: Size,
  insets: PanelInsets = { left: 0, right: 0 },
): DocumentPlace {
  const left = 64 + insets.left;
  const margins = {
    top: isExpanded ? 84 : 64,
    // Matches the tools on the left, so that the document is centred, unless a panel is on the left anyway. If the
    // space between panels gets too narrow, the document goes below those on the right.
    right: Math.max(
      isExpanded && insets.left === 0 ? 64 : 10,
      Math.min(insets.right, width / 2, width - left - leastWidth),
    ),
    bottom: isExpanded ? 20 : 16,
    left,
  };
  const room = {
    width: Math.max(80, width - margins.left - margins.right),
    height: Math.max(80, height - margins.top - margins.bottom),
  };
  // Don't enlarge small documents so much that their pixels become visible.
  const scale = Math.min(room.width / document.width, room.height / document.height, 2 / devicePixelRatio);
  // On phones in portrait, sheets cover the lower part of the screen.
  const high = !isExpanded && height > width ? 0.4 : 0.5;
  return {
    x: margins.left + room.width / 2,
    y: margins.top + Math.max(room.height * high, (document.height * scale) / 2),
    width: document.width * scale,
  };
}

/** Whether the document is upright and in its place. Less than two pixels off doesn't count. */
export function isInPlace(shown: Viewport, document: Size, place: DocumentPlace): boolean {
  const middle = shown.toScreen({ x: document.width / 2, y: document.height / 2 });
  return (
    Math.abs(shown.angle) < 0.5 &&
    Math.abs(shown.scale * document.width - place.width) < 2 &&
    distance(middle, place) < 2
  );
}
