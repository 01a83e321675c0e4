import type { BezierPath, Color, Layer } from 'ag-psd';
import type { Rgb } from '../../../core/color.ts';
import { boxAround, intersect, type Rect } from '../../../core/pixels/geometry.ts';

/* Draws the vector shapes of a PSD file. */

/** Files with 32 bits per channel store linear light, here from 0 to 1. */
export const fromLinear = (light: number): number =>
  light <= 0.0031308 ? light * 12.92 : 1.055 * light ** (1 / 2.4) - 0.055;

function rgbOf(color: Color | undefined, { rawData }: Layer): Rgb | undefined {
  if (!color || !('r' in color)) return undefined;
  const { r, g, b } = color;
  if (rawData?.bitsPerChannel !== 32) return [r, g, b];
  const toByte = (value: number) => Math.round(255 * fromLinear(value / 255));
  return [toByte(r), toByte(g), toByte(b)];
}

/** The colour of a layer that has no pixels, since it is filled with one colour. */
export function fillColorOf(layer: Layer): Rgb | undefined {
  const { vectorFill, vectorStroke } = layer;
  if (vectorFill?.type !== 'color' || vectorStroke?.fillEnabled === false) return undefined;
  return rgbOf(vectorFill.color, layer);
}

/** The colour and width of a shape's outline, if it is plain: one solid line around one path. */
export function outlineOf(layer: Layer) {
  const { vectorStroke, vectorMask, mask } = layer;
  if (!vectorStroke?.strokeEnabled || !vectorMask || vectorMask.invert || vectorMask.disable)
    return undefined;
  const { content, lineWidth, lineDashSet = [], opacity = 1, blendMode = 'normal' } = vectorStroke;
  const color = content?.type === 'color' ? rgbOf(content.color, layer) : undefined;
  const isPlain = lineDashSet.length === 0 && opacity === 1 && blendMode === 'normal';
  const isOnePath = vectorMask.paths.filter(({ operation }) => operation).length === 1;
  if (!color || !lineWidth || !isPlain || !isOnePath || mask?.vectorMaskFeather) return undefined;
  const pixels = lineWidth.units === 'Points' ? (vectorStroke.resolution ?? 72) / 72 : 1;
  return { color, width: lineWidth.value * pixels };
}

/** Whether a shape without pixels looks here as it should. */
export function canDraw(layer: Layer): boolean {
  const { fillEnabled = true, strokeEnabled = false } = layer.vectorStroke ?? {};
  return (
    (!fillEnabled || fillColorOf(layer) !== undefined) && (!strokeEnabled || outlineOf(layer) !== undefined)
  );
}

/** Whether the edges of a shape are feathered, or let its colour through. Its stored pixels lack that. */
export function isSoftShape({ vectorFill, vectorMask, mask }: Layer): boolean {
  const { vectorMaskDensity = 1, vectorMaskFeather = 0 } = mask ?? {};
  const isCut = vectorFill !== undefined && vectorMask !== undefined && !vectorMask.disable;
  return isCut && (vectorMaskDensity < 1 || vectorMaskFeather > 0);
}

/** A soft shape is drawn anew if we can, and else keeps its stored pixels. */
export function withoutHardEdges(layer: Layer): Layer {
  const isPlain = fillColorOf(layer) !== undefined && !layer.vectorStroke?.strokeEnabled;
  return isPlain && isSoftShape(layer) ? { ...layer, left: 0, top: 0, right: 0, bottom: 0 } : layer;
}

/** The part of the document that a shape without pixels may paint. Undefined if we can't draw it. */
export function shapeArea(layer: Layer, document: Rect): Rect | undefined {
  const outline = outlineOf(layer);
  if (!outline && !fillColorOf(layer)) return undefined;
  const { paths = [], invert = false, disable = false } = layer.vectorMask ?? {};
  const isInside = paths[0]?.operation === 'combine' && !invert && !disable && !isSoftShape(layer);
  if (!isInside) return document;
  const points = paths.flatMap(({ knots }) =>
    knots.flatMap(({ points: [x1 = 0, y1 = 0, x2 = 0, y2 = 0, x3 = 0, y3 = 0] }) => [
      { x: x1, y: y1 },
      { x: x2, y: y2 },
      { x: x3, y: y3 },
    ]),
  );
  const { left, top, width, height } = boxAround(points);
  // Pointed corners reach further than the outline is wide.
  const margin = 12 * (outline?.width ?? 0) + 1;
  const [x, y] = [Math.floor(left - margin), Math.floor(top - margin)];
  const [right, bottom] = [Math.ceil(left + width + margin), Math.ceil(top + height + margin)];
  return intersect({ left: x, top: y, width: right - x, height: bottom - y }, document);
}

function contextOf({ left, top, width, height }: Rect) {
  const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })!;
  context.translate(-left, -top);
  return context;
}

/** Draws the part of a shape that lies in this area, with its outline. */
export function drawShape(layer: Layer, area: Rect): ImageDataArray {
  const { vectorStroke, vectorMask } = layer;
  const { left, top, width, height } = area;
  const context = contextOf(area);
  const shape = new Path2D();
  for (const path of vectorMask!.paths) shape.addPath(curveOf(path));
  const rule = ruleOf(vectorMask!.paths[0]!);
  const fillColor = fillColorOf(layer);
  if (fillColor) {
    context.fillStyle = `rgb(${fillColor.join()})`;
    context.fill(shape, rule);
  }
  const outline = outlineOf(layer)!;
  const {
    lineAlignment = 'center',
    lineCapType = 'butt',
    lineJoinType = 'miter',
    miterLimit = 100,
  } = vectorStroke!;
  if (lineAlignment === 'inside') context.clip(shape, rule);
  if (lineAlignment === 'outside') {
    const around = new Path2D(shape);
    around.rect(left, top, width, height);
    context.clip(around, 'evenodd');
  }
  context.strokeStyle = `rgb(${outline.color.join()})`;
  context.lineWidth = lineAlignment === 'center' ? outline.width : 2 * outline.width;
  context.lineCap = lineCapType;
  context.lineJoin = lineJoinType;
  context.miterLimit = miterLimit;
  context.stroke(shape);
  return context.getImageData(0, 0, width, height).data;
}

/** How each path combines with those before it. */
const pathOperations = {
  combine: 'source-over',
  subtract: 'destination-out',
  intersect: 'destination-in',
  exclude: 'xor',
} as const;

/** How much of each pixel in this area is inside the shape. */
export function drawShapeMask({ vectorMask }: Layer, area: Rect): Uint8Array {
  const { paths, invert, fillStartsWithAllPixels } = vectorMask!;
  const { left, top, width, height } = area;
  const context = contextOf(area);
  // What a path adds or excludes, it does to an empty area.
  const isCutOut = paths[0]?.operation === 'subtract' || paths[0]?.operation === 'intersect';
  if (paths.length === 0 || (fillStartsWithAllPixels && isCutOut)) context.fillRect(left, top, width, height);
  let shape = new Path2D();
  for (const [i, path] of paths.entries()) {
    // Paths without an operation belong to the one before, such as the hole of a ring.
    if (path.operation) {
      shape = new Path2D();
      context.globalCompositeOperation = pathOperations[path.operation];
    }
    shape.addPath(curveOf(path));
    const next = paths[i + 1];
    if (!next || next.operation) context.fill(shape, ruleOf(path));
  }
  if (invert) {
    context.globalCompositeOperation = 'xor';
    context.fillRect(left, top, width, height);
  }
  const pixels = context.getImageData(0, 0, width, height).data;
  const data = new Uint8Array(width * height);
  for (let i = 0; i < data.length; i += 1) data[i] = pixels[i * 4 + 3]!;
  return data;
}

const ruleOf = ({ fillRule }: BezierPath) => (fillRule === 'non-zero' ? 'nonzero' : 'evenodd');

function curveOf({ knots, open }: BezierPath): Path2D {
  const curve = new Path2D();
  // Three points each: the handle before, the knot itself, and the handle after it.
  const points = knots.map((knot) => knot.points as [number, number, number, number, number, number]);
  const [start] = points;
  if (start && !open) points.push(start);
  for (const [i, [handleX, handleY, x, y]] of points.entries()) {
    const last = points[i - 1];
    if (last) curve.bezierCurveTo(last[4], last[5], handleX, handleY, x, y);
    else curve.moveTo(x, y);
  }
  if (!open) curve.closePath();
  return curve;
}
