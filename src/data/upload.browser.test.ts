import { zlibSync } from 'fflate';
import { beforeEach, expect, test, vi } from 'vitest';
import { isIntactPng, joinBytes, pngChunk } from '../core/pixels/png.ts';
import { clearAccessToken } from './accessToken.ts';
import { signedOut } from './repository.ts';
import { apiBaseUrl, storeApiBaseUrl } from './server.ts';
import { signInForTest } from './testService.ts';
import { prepareForUpload, UploadService } from './upload.ts';

/** Noisy rows hardly compress, so they make the file large. */
async function draw(width: number, height: number, noisyRows: number, type: string): Promise<Blob> {
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d')!;
  const strip = context.createImageData(width, 20);
  strip.data.set(strip.data.map((_, index) => (index % 4 === 3 ? 255 : Math.random() * 256)));
  for (let y = 0; y < noisyRows; y += 20) context.putImageData(strip, 0, y);
  return canvas.convertToBlob({ type, quality: 1 });
}

const load = async (url: string) => (await fetch(url)).blob();

beforeEach(async () => {
  await signInForTest();
});

test('a small picture is uploaded unchanged, with the type of its bytes and without our token', async () => {
  const picture = await draw(100, 60, 60, 'image/webp');
  const headers = vi.spyOn(XMLHttpRequest.prototype, 'setRequestHeader');
  const progress = vi.fn();
  const named = new File([picture], 'IMG_0001.HEIC', { type: 'image/heic' });
  const { fileUrl, objectKey } = await UploadService.uploadWorkImage(named, progress);
  const sent = headers.mock.calls.slice(-1);
  headers.mockRestore();
  expect(sent).toEqual([['Content-Type', 'image/webp']]);
  expect(progress).toHaveBeenLastCalledWith(1);
  expect(fileUrl).toContain(objectKey);
  const arrived = await load(fileUrl);
  expect([arrived.type, arrived.size]).toEqual(['image/webp', picture.size]);
});

test.each([
  ['image/png', { width: 2500, height: 1500, noisyRows: 180 }, { width: 1920, height: 1152 }],
  ['image/jpeg', { width: 1500, height: 1200, noisyRows: 700 }, { width: 1500, height: 1200 }],
])('a large %s is shrunk, but not below the size of a screen', async (type, from, to) => {
  const picture = await draw(from.width, from.height, from.noisyRows, type);
  expect(picture.size).toBeGreaterThan(1024 ** 2);
  const { fileUrl } = await UploadService.uploadCommentImage(picture);
  const arrived = await load(fileUrl);
  const { width, height } = await createImageBitmap(arrived);
  expect({ type: arrived.type, width, height }).toEqual({ type, ...to });
  expect(arrived.size).toBeLessThan(picture.size);
});

test('formats that not every browser shows become JPEG, and unreadable files are refused', async () => {
  const bitmap = 'Qk06AAAAAAAAADYAAAAoAAAAAQAAAAEAAAABABgAAAAAAAQAAAAAAAAAAAAAAAAAAAAAAAAA/7JyAA==';
  const gif = 'R0lGODlhAQABAIAAAP///wAAACH5BAAAAAAALAAAAAABAAEAAAICRAEAOw==';
  const [bitmapFile, gifFile] = [bitmap, gif].map(
    (text) => new Blob([Uint8Array.from(atob(text), (character) => character.charCodeAt(0))]),
  );
  expect((await prepareForUpload(bitmapFile!)).type).toBe('image/jpeg');
  expect((await prepareForUpload(gifFile!)).type).toBe('image/gif');
  // The AI takes only still pictures.
  expect((await prepareForUpload(gifFile!, { mayMove: false })).type).toBe('image/jpeg');
  await expect(UploadService.uploadReportImage(new Blob(['no picture']))).rejects.toThrow('无法读取图片');
});

/** The metadata of a photo taken at 31° north, with an AI label. */
function photoParts(): Uint8Array<ArrayBuffer> {
  const gps = [0, 1, 0, 2, 0, 5, 0, 0, 0, 1, 0, 0, 0, 44, 0, 0, 0, 0];
  const pointer = [0, 1, 0x88, 0x25, 0, 4, 0, 0, 0, 1, 0, 0, 0, 26, 0, 0, 0, 0];
  const tiff = [77, 77, 0, 42, 0, 0, 0, 8, ...pointer, ...gps, 0, 0, 0, 31, 0, 0, 0, 1];
  const text = (value: string) => [...new TextEncoder().encode(value)];
  const segment = (content: number[], kind = 0xe1) => [0xff, kind, 0, content.length + 2, ...content];
  const city = segment(text('Photoshop 3.0 Shanghai'), 0xed);
  const label = 'http://ns.adobe.com/xap/1.0/\0<TC260:AIGC>{"Label":"1"}</TC260:AIGC>';
  const caption = text('Shanghai');
  return new Uint8Array([
    ...segment([...text('Exif\0\0'), ...tiff, ...caption]),
    ...city,
    ...segment(text(label)),
  ]);
}

const textOf = async (file: Blob) => new TextDecoder('latin1').decode(await file.arrayBuffer());

test('an uploaded photo loses its location but keeps its pixels and AI label', async () => {
  const plain = await draw(60, 40, 40, 'image/jpeg');
  const photo = new Blob([plain.slice(0, 2), photoParts(), plain.slice(2)], { type: 'image/jpeg' });
  const place = '\0\0\0\u001f\0\0\0\u0001';
  expect(await textOf(photo)).toContain(place);
  const sent = await textOf(await prepareForUpload(photo));
  expect(sent).not.toContain(place);
  expect(sent).not.toContain('Shanghai');
  expect(sent).toContain('<TC260:AIGC>{"Label":"1"}');
  expect(sent.endsWith(await textOf(plain.slice(2)))).toBe(true);
});

test.each([
  ['small', 10, ''],
  ['large', 700, ''],
  ['large', 700, '{"AIGC":{"Label":"1"}}'],
])('a %s photo taken upright stays upright', async (_, noisyRows, label) => {
  const plain = await draw(1500, 1200, noisyRows, 'image/jpeg');
  const turned = [73, 73, 42, 0, 8, 0, 0, 0, 1, 0, 0x12, 1, 3, 0, 1, 0, 0, 0, 6, 0, 0, 0, 0, 0, 0, 0];
  const exif = joinBytes([latin1('Exif\0\0'), new Uint8Array(turned), latin1(label)]);
  const start = new Uint8Array([0xff, 0xe1, 0, exif.length + 2]);
  const sent = await prepareForUpload(new Blob([plain.slice(0, 2), start, exif, plain.slice(2)]));
  const { width, height } = await createImageBitmap(sent);
  expect([width, height]).toEqual([1200, 1500]);
  expect(await textOf(sent)).toContain(label);
});

const xmp = `<x:xmpmeta xmlns:x='adobe:ns:meta/'><rdf:RDF><rdf:Description xmlns:exif='http://ns.adobe.com/exif/1.0/'
    exif:GPSLatitude='31,13.8N' photoshop:City="Shanghai"><exif:GPSLongitude> 121,28.4E</exif:GPSLongitude>
    <TC260:AIGC>{"Label":"1"}</TC260:AIGC></rdf:Description></rdf:RDF></x:xmpmeta>`;
const latin1 = (text: string) => Uint8Array.from(text, (character) => character.charCodeAt(0));
const packedXmp = joinBytes([latin1('XML:com.adobe.xmp\0\x01\0\0\0'), zlibSync(latin1(xmp))]);

test.each([
  ['a program’s own text', 'tEXt', latin1('exif:GPSLatitude\x0031/1, 13/1')],
  ['a compressed text', 'zTXt', joinBytes([latin1('Raw profile type exif\0\0'), zlibSync(latin1('4d4d'))])],
  ['compressed XMP', 'iTXt', packedXmp],
  ['XMP of another program', 'zTXt', joinBytes([latin1('XML:com.adobe.xmp\0\0'), zlibSync(latin1(xmp))])],
  ['plain XMP', 'iTXt', latin1(`XML:com.adobe.xmp\0\0\0\0\0${xmp}`)],
])('a PNG that says in %s where it was made keeps only its AI label', async (kind, name, text) => {
  const plain = new Uint8Array(await (await draw(60, 40, 40, 'image/png')).arrayBuffer());
  const place = pngChunk(name, text);
  const sent = await prepareForUpload(new Blob([plain.slice(0, 33), place, plain.slice(33)]));
  const content = await textOf(sent);
  expect(content).not.toMatch(/31\/1|Raw profile|31,13|121,28|Shanghai/);
  expect(content.includes('<TC260:AIGC>{"Label":"1"}</TC260:AIGC>')).toBe(kind.includes('XMP'));
  expect(isIntactPng(new Uint8Array(await sent.arrayBuffer()))).toBe(true);
});

test('a WebP picture loses its caption, since that can name the place', async () => {
  const plain = await draw(60, 40, 40, 'image/webp');
  const sent = await prepareForUpload(new Blob([plain, 'EXIF\x08\0\0\0Shanghai']));
  expect(sent.type).toBe('image/webp');
  expect(await textOf(sent)).not.toContain('Shanghai');
});

test('an uploaded video loses its location, and nothing else', async () => {
  const block = (name: string, content: string) =>
    new Blob([new Uint8Array([0, 0, 0, content.length + 8]), new TextEncoder().encode(name + content)]);
  const videoWith = (location: string) =>
    new Blob([block('ftyp', 'isom'), block('mdat', '+1.5+2.5/'), block('moov', `....xyz${location}....`)], {
      type: 'video/mp4',
    });
  const sent = await prepareForUpload(videoWith('+31.2304+121.4737/'));
  expect(sent.type).toBe('video/mp4');
  expect(await textOf(sent)).toBe(await textOf(videoWith(' '.repeat(18))));
});

test('a role’s picture keeps its size and quality', async () => {
  const picture = await draw(2500, 1500, 180, 'image/png');
  const { fileUrl } = await UploadService.uploadRoleFile({ kind: 'image' }, picture);
  expect((await load(fileUrl)).size).toBe(picture.size);
});

test.each(['image/jpeg', 'image/png'])('half a picture is refused (%s)', async (type) => {
  const picture = await draw(100, 60, 60, type);
  const half = prepareForUpload(picture.slice(0, picture.size / 2, type));
  await expect(half).rejects.toThrow('无法读取图片');
});

test('the sender is told when the service can’t read a picture', async () => {
  const bytes = (hex: string) => Uint8Array.from(hex.match(/../g)!, (byte) => parseInt(byte, 16));
  const start = bytes('47494638396101000100800000000000ffffff');
  const frame = bytes('21f90400010000002c0000000001000100000202440100');
  const endless = new Blob([start, ...Array.from({ length: 5001 }, () => frame), ';']);
  await expect(UploadService.uploadWorkImage(endless)).rejects.toThrow('文件无法读取');
});

test('offline, the error is about the network', async () => {
  const service = apiBaseUrl();
  storeApiBaseUrl('http://localhost:9');
  const sent = UploadService.uploadCommentImage(await draw(30, 40, 0, 'image/png'));
  await expect(sent).rejects.toThrow('网络连接失败，请检查网络设置');
  storeApiBaseUrl(service);
});

test('an upload fails if its session ends, or what follows would be sent as somebody else', async () => {
  const picture = await draw(30, 40, 20, 'image/png');
  await expect(UploadService.uploadCommentImage(picture, clearAccessToken)).rejects.toBe(signedOut);
});
