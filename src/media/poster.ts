import { encode } from 'uqr';
import avatarPlaceholder from '../assets/avatar-placeholder.svg';
import wordmark from '../assets/wordmark.svg';
import { formatShortDate, parseDateTime } from '../core/format.ts';
import { AppLogger } from '../core/log.ts';
import { loadPicture } from '../data/pictures.ts';
import { fetchPicture, loadAsset } from './pictureBytes.ts';
import { ellipsis, wrapText } from './posterText.ts';
import { shareSite } from './shareContent.ts';

/* Draws the poster that people share of a work or a role. It looks the same on every device. */

interface PosterBase {
  readonly title: string;
  readonly description: string;
  readonly authorName: string;
  readonly authorAvatar: string;
  /** Only the first is shown. */
  readonly images: readonly string[];
  /** As the service sends it; may be empty. */
  readonly date: string;
  readonly link: string;
}

interface WorkPosterData extends PosterBase {
  readonly kind: 'work';
  readonly likeCount: number;
  readonly collectCount: number;
  readonly commentCount: number;
}

interface RolePosterData extends PosterBase {
  readonly kind: 'role';
  readonly id: string;
  readonly secondText: string;
  readonly fanCount: number;
  readonly creationCount: number;
  readonly heat: number;
}

export type SharePosterData = WorkPosterData | RolePosterData;

const width = 375;
const pixelRatio = 3;
const margin = 12;
const inset = 16;
const cardWidth = width - 2 * margin;
const textWidth = cardWidth - 2 * inset;
const family = '"PingFang SC", "Noto Sans CJK SC", "Noto Sans SC", sans-serif';
/** Limits the cover's height relative to its width, so that the text below stays visible. */
const maxCoverRatio = 1.6;

const ink = '#111111';
const shade = (percent: number) => `rgb(17 17 17 / ${percent}%)`;

export async function drawPoster(data: SharePosterData): Promise<Blob> {
  const [cover, avatar, brand] = await Promise.all([
    pictureOf(data.images[0]),
    pictureOf(data.authorAvatar),
    loadAsset(wordmark),
  ]);
  const face = avatar ?? (await loadAsset(avatarPlaceholder));
  // The first pass only measures the height.
  const draft = new Poster(new OffscreenCanvas(1, 1));
  const height = draft.draw(data, { cover, face, brand }, 0);
  const canvas = new OffscreenCanvas(width * pixelRatio, Math.ceil(height * pixelRatio));
  new Poster(canvas).draw(data, { cover, face, brand }, height);
  return canvas.convertToBlob();
}

/**
 * Returns undefined on failure, since a poster without its picture is better than none. Loads an element and not a
 * bitmap, because WebKit returns a blank bitmap if it can't decode a picture.
 */
async function pictureOf(url: string | undefined): Promise<HTMLImageElement | undefined> {
  if (!url) return undefined;
  const use = new AbortController();
  let src = '';
  try {
    // The picture was usually on the screen a moment ago, so this works offline too.
    const request = { url, width: width * pixelRatio, businessTag: '分享海报' };
    const picture = await fetchPicture(await loadPicture(request, use.signal));
    src = URL.createObjectURL(picture);
    return await loadAsset(src);
  } catch (error) {
    AppLogger.warning(`[分享海报][drawPoster] 图片加载失败: ${String(error)}`);
    return undefined;
  } finally {
    use.abort();
    URL.revokeObjectURL(src);
  }
}

interface Pictures {
  readonly cover: HTMLImageElement | undefined;
  readonly face: HTMLImageElement;
  readonly brand: HTMLImageElement;
}

class Poster {
  readonly #context: OffscreenCanvasRenderingContext2D;
  /** The top of the next line. */
  #y = margin;

  constructor(canvas: OffscreenCanvas) {
    this.#context = canvas.getContext('2d')!;
    this.#context.scale(pixelRatio, pixelRatio);
    this.#context.textBaseline = 'middle';
  }

  /** Returns the poster's height. */
  draw(data: SharePosterData, pictures: Pictures, height: number): number {
    this.#drawGround(height);
    this.#drawCover(pictures.cover);
    this.#y += 20;
    if (data.kind === 'work') this.#drawWork(data, pictures.face);
    else this.#drawRole(data, pictures.face);
    this.#y += inset;
    this.#drawSeparator();
    this.#drawFooter(pictures.brand, data.link || shareSite);
    return this.#y + margin;
  }

  #drawGround(height: number): void {
    const context = this.#context;
    context.fillStyle = '#eef5ff';
    context.fillRect(0, 0, width, height);
    const cardHeight = height - 2 * margin;
    if (cardHeight <= 0) return;
    const colours = context.createLinearGradient(0, margin, 0, margin + cardHeight);
    for (const stop of [0, 0.2, 0.4]) colours.addColorStop(stop, '#81bbfd');
    for (const stop of [0.6, 1]) colours.addColorStop(stop, '#ffffff');
    context.save();
    Object.assign(context, { shadowColor: '#0000000f', shadowBlur: 32 * pixelRatio, shadowOffsetY: 8 });
    context.fillStyle = colours;
    context.beginPath();
    context.roundRect(margin, margin, cardWidth, cardHeight, 16);
    context.fill();
    context.restore();
  }

  #drawCover(cover: HTMLImageElement | undefined): void {
    const context = this.#context;
    const gap = cover ? 8 : 12;
    const side = cardWidth - 2 * gap;
    const height = cover ? side * Math.min(maxCoverRatio, cover.height / cover.width) : (side * 3) / 4;
    const x = margin + gap;
    this.#y += gap;
    context.save();
    context.beginPath();
    context.roundRect(x, this.#y, side, height, 8);
    context.fillStyle = '#e5e5e5';
    context.fill();
    context.clip();
    context.imageSmoothingQuality = 'high';
    if (cover) {
      // Crop at the bottom, since faces and titles are usually at the top.
      const seen = (cover.width * height) / side;
      context.drawImage(cover, 0, 0, cover.width, seen, x, this.#y, side, height);
    }
    context.restore();
    this.#y += height;
  }

  #drawWork(data: WorkPosterData, face: CanvasImageSource): void {
    const left = margin + inset;
    this.#circle(face, left, this.#y, 24);
    this.#font(14, 500, ink);
    this.#context.fillText(this.#fit(data.authorName, textWidth - 32), left + 32, this.#y + 12);
    this.#y += 24 + 16;
    this.#text(data.title, { size: 18, weight: 600, line: 1.4, color: ink });
    if (data.description !== '') {
      this.#y += 8;
      this.#text(data.description, { size: 14, line: 1.6, color: shade(60), maxLines: 4 });
    }
    this.#y += 16;
    const stats = [
      [heart, data.likeCount],
      [bubble, data.commentCount],
      [star, data.collectCount],
    ] as const;
    let right = margin + cardWidth - inset;
    for (const [sign, count] of stats.toReversed()) {
      this.#font(12, 500, shade(70));
      const countWidth = this.#context.measureText(String(count)).width;
      this.#context.fillText(String(count), right - countWidth, this.#y + 9);
      this.#sign(sign, right - countWidth - 20, this.#y + 1);
      right -= countWidth + 20 + 12;
    }
    this.#drawDate(data.date, right - left);
    this.#y += 18;
  }

  #drawRole(data: RolePosterData, face: CanvasImageSource): void {
    const left = margin + inset;
    this.#circle(face, left, this.#y, 40);
    const beside = left + 48;
    this.#font(14, 500, ink);
    const name = this.#fit(data.title, textWidth - 48);
    this.#context.fillText(name, beside, this.#y + 10);
    const taken = this.#context.measureText(`${name} `).width;
    this.#font(14, 400, shade(70));
    const author = this.#fit(`@${data.authorName}`, textWidth - 48 - taken);
    if (author !== '…') this.#context.fillText(author, beside + taken, this.#y + 10);
    this.#font(12, 400, shade(60));
    this.#context.fillText(this.#fit(`ID:${data.id}`, textWidth - 48), beside, this.#y + 31);
    this.#y += 40;
    if (data.description !== '') {
      this.#y += 16;
      this.#text(data.description, { size: 14, line: 1.6, color: ink, maxLines: 4 });
    }
    if (data.secondText !== '') {
      this.#y += 8;
      this.#text(data.secondText, { size: 14, line: 1.6, color: shade(60), maxLines: 6 });
    }
    this.#y += 16;
    const counters = [
      ['粉丝', data.fanCount],
      ['创作数', data.creationCount],
      ['热度', data.heat],
    ] as const;
    let right = margin + cardWidth - inset;
    for (const [label, count] of counters.toReversed()) {
      this.#font(12, 500, shade(70));
      const text = `${label} ${count}`;
      right -= this.#context.measureText(text).width;
      this.#context.fillText(text, right, this.#y + 9);
      right -= 8;
    }
    this.#drawDate(data.date, right - left);
    this.#y += 18;
  }

  #drawDate(date: string, room: number): void {
    const time = parseDateTime(date);
    this.#font(12, 400, shade(40));
    this.#context.fillText(this.#fit(time ? formatShortDate(time) : date, room), margin + inset, this.#y + 9);
  }

  #drawSeparator(): void {
    const context = this.#context;
    const dash = 3;
    const count = Math.floor(textWidth / (2 * dash));
    const gap = (textWidth - count * dash) / (count - 1);
    context.fillStyle = '#d8d8d8';
    for (let index = 0; index < count; index++) {
      context.fillRect(margin + inset + index * (dash + gap), this.#y, dash, 1);
    }
    this.#y += 1;
  }

  #drawFooter(brand: HTMLImageElement, link: string): void {
    const context = this.#context;
    const height = 82;
    const left = margin + inset;
    const brandHeight = 20;
    context.drawImage(brand, left, this.#y + 21, (brand.width * brandHeight) / brand.height, brandHeight);
    this.#font(11, 400, shade(50));
    context.fillText('扫一扫，和我一起画', left, this.#y + 55);
    const box = 56;
    this.#drawCode(link, margin + cardWidth - inset - box, this.#y + (height - box) / 2, box);
    this.#y += height;
  }

  #drawCode(link: string, x: number, y: number, box: number): void {
    const context = this.#context;
    context.fillStyle = '#ffffff';
    context.beginPath();
    context.roundRect(x, y, box, box, 8);
    context.fill();
    const { data, size } = encode(link, { ecc: 'L', border: 0 });
    const side = box - 8;
    context.fillStyle = ink;
    // Align to whole pixels, or thin lines show between the squares.
    const at = (index: number) => Math.round((4 + (index * side) / size) * pixelRatio) / pixelRatio;
    data.forEach((row, line) =>
      row.forEach((isDark, column) => {
        if (isDark) {
          const [left, top] = [at(column), at(line)];
          context.fillRect(x + left, y + top, at(column + 1) - left, at(line + 1) - top);
        }
      }),
    );
  }

  #font(size: number, weight: number, color: string): void {
    this.#context.font = `${weight} ${size}px ${family}`;
    this.#context.fillStyle = color;
  }

  readonly #widthOf = (text: string) => this.#context.measureText(text).width;

  #fit(text: string, room: number): string {
    return ellipsis(this.#widthOf, text, room);
  }

  #text(
    text: string,
    look: { size: number; line: number; color: string; weight?: number; maxLines?: number },
  ): void {
    this.#font(look.size, look.weight ?? 400, look.color);
    const height = look.size * look.line;
    for (const line of wrapText(this.#widthOf, text, textWidth, look.maxLines)) {
      this.#context.fillText(line, margin + inset, this.#y + height / 2);
      this.#y += height;
    }
  }

  #circle(picture: CanvasImageSource, x: number, y: number, size: number): void {
    const context = this.#context;
    context.save();
    context.beginPath();
    context.arc(x + size / 2, y + size / 2, size / 2, 0, 2 * Math.PI);
    context.fillStyle = '#ffffff';
    context.fill();
    context.clip();
    context.drawImage(picture, x, y, size, size);
    context.restore();
  }

  #sign(path: string, x: number, y: number): void {
    const context = this.#context;
    context.save();
    context.translate(x, y);
    context.scale(16 / 24, 16 / 24);
    context.strokeStyle = shade(70);
    context.lineWidth = 1.8;
    context.lineJoin = 'round';
    context.stroke(new Path2D(path));
    context.restore();
  }
}

const heart =
  'M12 20.5C6 16 2.8 12.7 2.8 8.8 2.8 6 5 4 7.5 4 9.4 4 11 5 12 6.6 13 5 14.6 4 16.5 4 19 4 21.2 6 21.2 8.8 21.2 12.7 18 16 12 20.5Z';
const bubble =
  'M12 4C17 4 21 7.3 21 11.5S17 19 12 19C11 19 10 18.9 9 18.6L4.6 20.6 5.6 16.8C4 15.4 3 13.6 3 11.5 3 7.3 7 4 12 4Z';
const star = 'M12 3.2 14.7 8.7 20.8 9.6 16.4 13.9 17.4 20 12 17.1 6.6 20 7.6 13.9 3.2 9.6 9.3 8.7Z';
