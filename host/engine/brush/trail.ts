import type { Pixels, Rect } from '../../../src/core/pixels/geometry.ts';
import type { Brush, Jitter, Taper } from './brush.ts';
import type { Head, Level } from './images.ts';
import { distanceAt, sampleLength, type PenPath } from './path.ts';
import { Plane, tileArea, tileSide } from './plane.ts';
import { Random } from './random.ts';
import type { Texture } from './texture.ts';
import { WetPaint } from './wet.ts';

export interface TrailOptions {
  readonly brush: Brush;
  readonly head: Head;
  /** Given where the texture moves with each dab. */
  readonly texture: Texture | undefined;
  readonly color: readonly [number, number, number];
  /** Given to a brush that picks up colour from the layer. */
  readonly under: Pixels | undefined;
  readonly width: number;
  readonly height: number;
  readonly seed: number;
}

/** How far a trail had come, and what it has painted since. */
interface Mark {
  readonly sample: number;
  readonly next: number;
  readonly dabs: number;
  readonly painted: Bounds;
  readonly carried: Float32Array | undefined;
}

/** The paint that one head leaves along the path, dab by dab. */
export class Trail {
  readonly plane: Plane;
  /** Dabs differ in colour: the plane holds red, green and blue after the amount of paint. */
  readonly hasColors: boolean;
  readonly wet: WetPaint | undefined;
  /** What has changed since this was last cleared. */
  readonly changed = new Bounds();

  private readonly options: TrailOptions;
  private readonly random: Random;
  private readonly startLength: number;
  private readonly endLength: number;
  /** How much of its width a dab of this brush moves on, and how much paint one pass leaves at full flow. */
  private readonly overlap: number;
  private readonly pass: number;

  private sample = 0;
  /** Where on the path the next dab lies. */
  private next = 0;
  private dabs = 0;
  private total = Infinity;
  private readonly marks: Mark[] = [];
  private hasTip = false;

  // One dab after another uses these, so that none allocates.
  private readonly row = new Float32Array(tileSide);
  private readonly rowColors = new Float32Array(tileSide * 3);
  private readonly color = new Float32Array(3);
  private fadeX = 0;
  private fadeY = 0;
  private textureShift = 0;
  private textureDepth = 0;
  private pigment = 0;

  constructor(options: TrailOptions) {
    this.options = options;
    const { brush, head, width, height, seed } = options;
    this.hasColors = brush.usesHeadColors || changesColor(brush.jitter);
    const { wetness } = brush;
    const isWet = wetness !== undefined && options.under !== undefined;
    this.plane = new Plane(width, height, isWet ? 5 : this.hasColors ? 4 : 1);
    this.wet = isWet ? new WetPaint(wetness, options.under, this.plane) : undefined;
    this.random = new Random(seed);
    this.startLength = taperLength(brush.taperStart, brush.size);
    this.endLength = taperLength(brush.taperEnd, brush.size);
    // A flat head that moves along its thin side must not leave gaps.
    this.overlap = brush.step > 0.25 ? brush.step : Math.min(brush.step, head.thickness / 4);
    this.pass = 1 - (1 - Math.min(brush.flow, 0.99999)) ** (1 / Math.min(1, this.overlap));
    if (this.endLength) this.mark();
  }

  /** Goes on as far as the path is settled, and from there to its tip until more is known. */
  follow(path: PenPath): void {
    if (this.hasTip) this.undo();
    this.advance(path, path.settled);
    this.mark();
    this.hasTip = true;
    this.advance(path, path.count);
  }

  /** The path stays as it is: draws its end again, with its taper. */
  end(path: PenPath): void {
    while (this.marks.length) this.undo();
    this.hasTip = false;
    this.total = path.length;
    this.advance(path, path.count);
  }

  private advance(path: PenPath, count: number): void {
    if (!count) return;
    const { samples } = path;
    const reach = samples[(count - 1) * sampleLength + distanceAt]!;
    while (this.next <= reach) {
      while (this.sample + 2 < count && samples[(this.sample + 1) * sampleLength + distanceAt]! < this.next) {
        this.sample++;
      }
      if (this.endLength && !this.hasTip && this.total === Infinity) this.keepEnd();
      this.next += this.dab(path);
      this.dabs++;
    }
  }

  /** Only a lifted pen tells where the stroke ends, so its last part stays open to be drawn again. */
  private keepEnd(): void {
    const last = this.marks.at(-1)!;
    if (this.next - last.next < this.startLength + this.endLength) return;
    if (this.marks.length > 1) {
      this.marks.shift();
      this.plane.forget();
    }
    this.mark();
  }

  private mark(): void {
    const { sample, next, dabs } = this;
    const carried = this.wet?.isLoaded ? this.wet.carried.slice() : undefined;
    this.marks.push({ sample, next, dabs, painted: new Bounds(), carried });
    this.plane.mark();
  }

  private undo(): void {
    const mark = this.marks.pop()!;
    this.plane.undo();
    this.sample = mark.sample;
    this.next = mark.next;
    this.dabs = mark.dabs;
    this.changed.join(mark.painted);
    this.hasTip = false;
    if (!this.wet) return;
    this.wet.isLoaded = mark.carried !== undefined;
    if (mark.carried) this.wet.carried.set(mark.carried);
  }

  /** Paints the next dab. Answers how far from it the one after lies. */
  private dab({ samples, count }: PenPath): number {
    const { brush, texture } = this.options;
    const { jitter } = brush;
    const { random } = this;
    random.start(this.dabs);

    const from = this.sample * sampleLength;
    const to = Math.min(this.sample + 1, count - 1) * sampleLength;
    const start = samples[from + distanceAt]!;
    const length = samples[to + distanceAt]! - start;
    const part = length > 0 ? Math.min(1, (this.next - start) / length) : 0;
    const x = samples[from]! + (samples[to]! - samples[from]!) * part;
    const y = samples[from + 1]! + (samples[to + 1]! - samples[from + 1]!) * part;
    const pressure = samples[from + 2]! + (samples[to + 2]! - samples[from + 2]!) * part;
    const tilt = leaning(samples[from + 3]! + (samples[to + 3]! - samples[from + 3]!) * part);
    const azimuth = samples[from + 4]! + (samples[to + 4]! - samples[from + 4]!) * part;
    const twist = samples[from + 5]! + (samples[to + 5]! - samples[from + 5]!) * part;

    const size =
      brush.size *
      Math.max(brush.leastSize, respond(pressure, brush.pressureToSize)) *
      (1 + brush.tiltToSize * tilt) *
      this.taperAt(this.next);
    const density =
      Math.max(brush.leastFlow / (brush.flow || 1), respond(pressure ** 0.7, brush.pressureToFlow)) *
      (1 - brush.tiltToFlow * tilt);
    let angle = brush.angle;
    if (brush.rotation === 'direction') {
      const back = Math.max(0, this.sample - 1) * sampleLength;
      const ahead = Math.min(this.sample + 2, count - 1) * sampleLength;
      angle += Math.atan2(samples[ahead + 1]! - samples[back + 1]!, samples[ahead]! - samples[back]!);
    } else if (brush.rotation === 'random') angle = random.next() * 2 * Math.PI;
    else if (brush.rotation === 'tilt') angle += azimuth;
    else if (brush.rotation === 'barrel') angle += twist || azimuth;

    this.fadeX = Math.cos(azimuth) * brush.tiltToFade * tilt;
    this.fadeY = Math.sin(azimuth) * brush.tiltToFade * tilt;

    if (this.wet) {
      if (!this.wet.isLoaded) this.wet.pickUp(x, y, size, 0);
      this.pigment = this.pigmentFor(pressure, tilt);
    }

    const heads = Math.max(1, Math.round(brush.heads * (1 - brush.headsJitter * random.next())));
    for (let head = 0; head < heads; head++) {
      if (texture) {
        this.textureShift = jitter.texturePosition * random.next();
        this.textureDepth = texture.depth * (1 - jitter.textureDepth * random.next());
      }
      if (this.hasColors) this.pickColor();
      let [toX, toY] = [x, y];
      if (brush.scatter) {
        const away = (brush.scatter * size) / 2;
        const across = random.both() * away;
        const along = brush.scattersAlong ? random.both() * away : 0;
        const run = length || 1;
        const forwardX = length > 0 ? (samples[to]! - samples[from]!) / run : 1;
        const forwardY = length > 0 ? (samples[to + 1]! - samples[from + 1]!) / run : 0;
        toX += along * forwardX - across * forwardY;
        toY += along * forwardY + across * forwardX;
      }
      this.stamp(
        toX,
        toY,
        size * (1 - jitter.size * random.next()),
        angle + jitter.angle * random.both() * Math.PI,
        this.flowFor(density * (1 - jitter.flow * random.next())),
      );
    }
    this.wet?.pickUp(x, y, size, this.overlap);
    return Math.max(0.5, size * this.overlap * (1 + 0.9 * jitter.step * random.both()));
  }

  /**
   * The flow of one dab, so that a single pass gets as dense as pen and jitter ask for, however close the dabs lie.
   */
  private flowFor(density: number): number {
    const { brush } = this.options;
    if (density >= 1) return brush.flow;
    if (!brush.addsUp) return brush.flow * density;
    return 1 - (1 - this.pass * density) ** Math.min(1, this.overlap);
  }

  /** How much of its own colour a wet brush adds to each dab. */
  private pigmentFor(pressure: number, tilt: number): number {
    const wetness = this.options.brush.wetness!;
    const water =
      wetness.water * respond(pressure, wetness.pressureToWater) * (1 - wetness.tiltToWater * tilt);
    const pigment =
      wetness.pigment * respond(pressure, wetness.pressureToPigment) * (1 - wetness.tiltToPigment * tilt);
    return 1 - (1 - Math.min(0.99, pigment * (1 - water))) ** Math.min(1, this.overlap * 3);
  }

  private taperAt(distance: number): number {
    const { taperStart, taperEnd } = this.options.brush;
    if (this.total < 1) return 1;
    // The tapers of a short stroke share it.
    const fit = Math.min(1, this.total / (this.startLength + this.endLength || 1));
    const start = this.startLength ? narrow(distance / (this.startLength * fit), taperStart) : 1;
    const end = this.endLength ? narrow((this.total - distance) / (this.endLength * fit), taperEnd) : 1;
    return Math.min(start, end);
  }

  private pickColor(): void {
    const { color, random } = this;
    const { jitter } = this.options.brush;
    color.set(this.options.color);
    if (jitter.hue || jitter.saturation) {
      turnColor(color, jitter.hue * random.both() * 3, 1 + jitter.saturation * random.both());
    }
    const lighter = jitter.brightness * random.next();
    const darker = 1 - jitter.darkness * random.next();
    for (let part = 0; part < 3; part++)
      color[part] = (color[part]! + (255 - color[part]!) * lighter) * darker;
  }

  private stamp(x: number, y: number, diameter: number, angle: number, flow: number): void {
    const { head, width, height, brush } = this.options;
    // A dab smaller than a pixel is a faint pixel.
    const size = Math.max(1, diameter);
    const strength = Math.min(1, diameter);
    const cos = Math.cos(angle);
    const sin = Math.sin(angle);
    const reachX = (Math.abs(cos) * head.reachX + Math.abs(sin) * head.reachY) * size + 1;
    const reachY = (Math.abs(sin) * head.reachX + Math.abs(cos) * head.reachY) * size + 1;
    const left = Math.max(0, Math.floor(x - reachX));
    const top = Math.max(0, Math.floor(y - reachY));
    const right = Math.min(width, Math.ceil(x + reachX));
    const bottom = Math.min(height, Math.ceil(y + reachY));
    if (left >= right || top >= bottom || !(flow > 0)) return;
    this.changed.add(left, top, right, bottom);
    this.marks.at(-1)?.painted.add(left, top, right, bottom);

    const index = head.levelFor(size);
    const level = head.levels[index]!;
    const scale = head.size / size / 2 ** index;
    const alongX = cos * scale;
    const alongY = -sin * scale;
    const centerX = head.levels[0]!.width / 2 ** (index + 1) + 0.5;
    const centerY = head.levels[0]!.height / 2 ** (index + 1) + 0.5;
    const isPlain = !this.options.texture && !this.fadeX && !this.fadeY && strength === 1;

    for (let tileY = Math.floor(top / tileSide); tileY * tileSide < bottom; tileY++) {
      for (let tileX = Math.floor(left / tileSide); tileX * tileSide < right; tileX++) {
        const tileIndex = tileY * this.plane.columns + tileX;
        this.wet?.keepGround(tileIndex);
        const tile = this.plane.touch(tileIndex);
        const firstX = Math.max(left, tileX * tileSide);
        const lastX = Math.min(right, (tileX + 1) * tileSide);
        const lastY = Math.min(bottom, (tileY + 1) * tileSide);
        for (let pixelY = Math.max(top, tileY * tileSide); pixelY < lastY; pixelY++) {
          const awayX = firstX + 0.5 - x;
          const awayY = pixelY + 0.5 - y;
          const u = awayX * alongX - awayY * alongY + centerX;
          const v = awayX * alongY + awayY * alongX + centerY;
          // Only the part of the row that the head covers.
          const [fromU, toU] = [-u / alongX, (level.width + 0.999 - u) / alongX];
          const [fromV, toV] = [-v / alongY, (level.height + 0.999 - v) / alongY];
          let first = Math.max(0, Math.ceil(Math.min(fromU, toU)));
          let last = Math.min(lastX - firstX - 1, Math.floor(Math.max(fromU, toU)));
          if (alongY !== 0) {
            first = Math.max(first, Math.ceil(Math.min(fromV, toV)));
            last = Math.min(last, Math.floor(Math.max(fromV, toV)));
          } else if (v < 0 || v >= level.height + 1) continue;
          const count = last - first + 1;
          if (count <= 0) continue;

          this.readHead(level, u + first * alongX, v + first * alongY, alongX, alongY, count);
          if (!isPlain) this.shapeRow(awayX + first, awayY, size, strength, count);
          const at = (pixelY - tileY * tileSide) * tileSide + firstX - tileX * tileSide + first;
          if (this.wet) {
            const [startX, smear] = [awayX + first, flow * brush.wetness!.smudge];
            const paint = this.hasColors ? this.color : this.options.color;
            this.wet.leave(tile, at, count, this.row, startX, awayY, size, smear, flow * this.pigment, paint);
          } else if (this.hasColors) {
            if (brush.usesHeadColors) {
              this.readColors(level, u + first * alongX, v + first * alongY, alongX, alongY, count);
            }
            this.leaveColor(tile, at, count, flow);
          } else this.leavePaint(tile, at, count, flow);
        }
      }
    }
  }

  private readHead(
    { alpha, stride }: Level,
    startU: number,
    startV: number,
    alongX: number,
    alongY: number,
    count: number,
  ): void {
    const { row } = this;
    let u = startU;
    let v = startV;
    for (let index = 0; index < count; index++) {
      const left = u | 0;
      const top = v | 0;
      const at = top * stride + left;
      const upper = alpha[at]! + (alpha[at + 1]! - alpha[at]!) * (u - left);
      const lower = alpha[at + stride]! + (alpha[at + stride + 1]! - alpha[at + stride]!) * (u - left);
      row[index] = upper + (lower - upper) * (v - top);
      u += alongX;
      v += alongY;
    }
  }

  private readColors(
    { alpha, colors, stride }: Level,
    startU: number,
    startV: number,
    alongX: number,
    alongY: number,
    count: number,
  ): void {
    if (!colors) return;
    const area = alpha.length;
    for (let index = 0; index < count; index++) {
      const at = Math.round(startV + alongY * index) * stride + Math.round(startU + alongX * index);
      const paint = alpha[at]!;
      if (!paint) continue;
      for (let part = 0; part < 3; part++) {
        this.rowColors[index * 3 + part] = colors[part * area + at]! / paint;
      }
    }
  }

  /** What tilt, texture and a tiny size take from a row of the head. */
  private shapeRow(awayX: number, awayY: number, size: number, strength: number, count: number): void {
    const { row, fadeX, fadeY } = this;
    if (fadeX || fadeY) {
      for (let index = 0; index < count; index++) {
        const lean = ((awayX + index) * fadeX + awayY * fadeY) / size;
        row[index]! *= Math.min(1, Math.max(0, 1 - Math.hypot(fadeX, fadeY) / 2 - lean));
      }
    }
    if (strength < 1) for (let index = 0; index < count; index++) row[index]! *= strength;
    this.options.texture?.roughen(row, count, awayX, awayY, this.textureShift, this.textureDepth);
  }

  /** A dab brings the paint closer to its own shape, never beyond it: soft edges stay soft however often it passes. */
  private leavePaint(tile: Float32Array, start: number, count: number, flow: number): void {
    const { row } = this;
    if (this.options.brush.addsUp) {
      for (let index = 0; index < count; index++) {
        const paint = tile[start + index]!;
        const shape = row[index]!;
        if (shape > paint) tile[start + index] = paint + (shape - paint) * flow;
      }
    } else {
      for (let index = 0; index < count; index++) {
        const paint = row[index]! * flow;
        if (paint > tile[start + index]!) tile[start + index] = paint;
      }
    }
  }

  private leaveColor(tile: Float32Array, start: number, count: number, flow: number): void {
    const { row, rowColors, color } = this;
    const { addsUp, usesHeadColors } = this.options.brush;
    for (let index = 0; index < count; index++) {
      const shape = row[index]!;
      const fresh = shape * flow;
      if (!fresh) continue;
      const at = start + index;
      const paint = tile[at]!;
      const total = addsUp ? paint + Math.max(0, shape - paint) * flow : Math.max(paint, fresh);
      const share = fresh / total;
      tile[at] = total;
      for (let part = 0; part < 3; part++) {
        const wanted = usesHeadColors ? rowColors[index * 3 + part]! : color[part]!;
        const place = at + (part + 1) * tileArea;
        tile[place] = tile[place]! + (wanted - tile[place]!) * share;
      }
    }
  }
}

export class Bounds {
  private left = Infinity;
  private top = Infinity;
  private right = -Infinity;
  private bottom = -Infinity;

  add(left: number, top: number, right: number, bottom: number): void {
    if (left < this.left) this.left = left;
    if (top < this.top) this.top = top;
    if (right > this.right) this.right = right;
    if (bottom > this.bottom) this.bottom = bottom;
  }

  join(other: Bounds): void {
    this.add(other.left, other.top, other.right, other.bottom);
  }

  /** The rectangle so far; starts anew. */
  take(): Rect | undefined {
    const { left, top, right, bottom } = this;
    this.left = this.top = Infinity;
    this.right = this.bottom = -Infinity;
    return left < right ? { left, top, width: right - left, height: bottom - top } : undefined;
  }
}

const changesColor = ({ hue, saturation, brightness, darkness }: Jitter) =>
  hue + saturation + brightness + darkness > 0;

function taperLength({ length, strength }: Taper, size: number): number {
  return strength ? length * (40 + 5 * size) : 0;
}

function narrow(way: number, { strength }: Taper): number {
  const rest = 1 - Math.min(1, Math.max(0, way));
  return 1 - strength * rest * rest;
}

/** What pressure makes of a value; a negative influence turns it around. */
function respond(pressure: number, influence: number): number {
  return influence < 0 ? 1 + influence * pressure : 1 - influence * (1 - pressure);
}

/** Nobody holds a pen upright: it counts as leaning only when it lies flatter than a writing hand holds it. */
function leaning(tilt: number): number {
  return Math.min(1, Math.max(0, (tilt - 0.6) / 0.6));
}

/** Turns a colour's hue by sixths of the circle and scales its saturation. */
function turnColor(color: Float32Array, turn: number, saturation: number): void {
  const [red, green, blue] = color as unknown as [number, number, number];
  const most = Math.max(red, green, blue);
  const range = most - Math.min(red, green, blue);
  if (!range) return;
  let hue = (blue - red) / range + 2;
  if (most === red) hue = (green - blue) / range;
  else if (most === blue) hue = (red - green) / range + 4;
  const wanted = Math.min(most, range * saturation);
  for (let part = 0; part < 3; part++) {
    const place = (((5 - 2 * part + hue + turn) % 6) + 6) % 6;
    color[part] = most - wanted * Math.max(0, Math.min(place, 4 - place, 1));
  }
}
