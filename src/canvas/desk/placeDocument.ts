import { distance, type Size } from '../../core/pixels/geometry.ts';
import type { Viewport } from './viewport.ts';
import type { Layout } from '../../ui/theme.ts';

/** Where a whole document lies: its middle and its width in logical pixels. */
export interface DocumentPlace {
  readonly x: number;
  readonly y: number;
  readonly width: number;
}

/** How much of the screen panels take that stay at its edges, in pixels. */
export interface PanelInsets {
  readonly left: number;
  readonly right: number;
}

/** Between panels, in pixels: with less, nobody can draw. */
const leastWidth = 220;

/** Clear of the tools, and of what stays at the edges. */
export function placeDocument(
  { width, height, isExpanded }: Layout,
  document: Size,
  insets: PanelInsets = { left: 0, right: 0 },
): DocumentPlace {
  const left = 64 + insets.left;
  const margins = {
    top: isExpanded ? 84 : 64,
    // As much as the tools at the left, unless a panel has taken the middle away already. Rather than become tiny
    // between panels, the document lies below those at the right.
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
  // Small documents aren't blown up until their pixels show.
  const scale = Math.min(room.width / document.width, room.height / document.height, 2 / devicePixelRatio);
  // On a phone held upright, sheets cover what lies low.
  const high = !isExpanded && height > width ? 0.4 : 0.5;
  return {
    x: margins.left + room.width / 2,
    y: margins.top + Math.max(room.height * high, (document.height * scale) / 2),
    width: document.width * scale,
  };
}

/** Whether the document lies there upright; nobody would see a difference of less than two pixels. */
export function isInPlace(shown: Viewport, document: Size, place: DocumentPlace): boolean {
  const middle = shown.toScreen({ x: document.width / 2, y: document.height / 2 });
  return (
    Math.abs(shown.angle) < 0.5 &&
    Math.abs(shown.scale * document.width - place.width) < 2 &&
    distance(middle, place) < 2
  );
}
