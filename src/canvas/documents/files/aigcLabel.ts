import { fileName } from '../../../core/files.ts';
import { asJsonMap, textOrEmpty, unwrapDataMap, type JsonMap } from '../../../core/json.ts';
import { isPngBytes } from '../../../core/pixels/isPng.ts';
import { joinBytes, pngChunk } from '../../../core/pixels/png.ts';
import { AppLogger } from '../../../core/log.ts';
import { BaseRepository } from '../../../data/repository.ts';
import type { ExportFormat } from '../../../core/host/drawingPage/pictures.ts';
import { loadAiState } from '../../../ai/aiState.ts';

/* Metadata that marks a picture as made with AI. The service issues it, and exported files carry it. */

type Bytes = Uint8Array<ArrayBuffer>;

const timeoutMs = 30_000;

class AigcRepository extends BaseRepository {
  read = (fileNameOfResult: string) =>
    this.get(
      '/api/v1/comfy/aigc-info',
      findLabel,
      { fileName: fileNameOfResult },
      { timeout: timeoutMs, keepsEnvelope: true },
    );
}

const repository = new AigcRepository();

/** Its place in the reply depends on the service's version. */
export function findLabel(reply: unknown): JsonMap | undefined {
  const body = unwrapDataMap(reply);
  const normalized = asJsonMap(body.normalized);
  const isLabel = (map: JsonMap | undefined) => (map?.Label ?? map?.ContentProducer ?? null) !== null;
  return (
    asJsonMap(body.AIGC) ??
    (isLabel(body) ? body : undefined) ??
    asJsonMap(normalized?.AIGC) ??
    (isLabel(normalized) ? normalized : undefined) ??
    asJsonMap(asJsonMap(reply)?.AIGC)
  );
}

const mostRequests = 10;

/** Finds the label of the newest AI picture that has one. Pictures from non-generative workflows have none. */
export async function queryAigcInfo(canvasId: string, format: ExportFormat): Promise<JsonMap | undefined> {
  const ending = format === 'png' ? 'png' : 'jpg';
  const names = (await loadAiState(canvasId)).generatedImages
    .map(({ resultName, imagePath }) => textOrEmpty(resultName) || fileName(textOrEmpty(imagePath)))
    .filter(Boolean)
    .slice(0, mostRequests);
  for (const name of names.length > 0 ? names : [`layer_${Date.now()}_ai.${ending}`]) {
    const result = await repository.read(name);
    if (result.success && result.data) return result.data;
    const reason = result.success ? 'empty' : `request failed: ${result.message}`;
    AppLogger.warning(`[CanvasExportService] aigc-info ${reason}, skip metadata write fileName=${name}`);
    if (!result.success) return undefined;
  }
  return undefined;
}

export function embedAigc(picture: Bytes, label: JsonMap): Bytes {
  return isPngBytes(picture) ? embedAigcIntoPng(picture, label) : embedAigcIntoJpeg(picture, label);
}

const encoder = new TextEncoder();

/** Adds a text chunk before the end chunk. */
function embedAigcIntoPng(png: Bytes, label: JsonMap): Bytes {
  const view = new DataView(png.buffer, png.byteOffset, png.byteLength);
  let end = 8;
  for (;;) {
    if (end + 8 > png.length) throw new Error('PNG 未找到 IEND chunk');
    const next = end + view.getUint32(end) + 12;
    if (next > png.length) throw new Error('PNG chunk 边界非法');
    if (view.getUint32(end + 4) === 0x49454e44) break;
    end = next;
  }
  // After the keyword: its end, no compression, no language, no translated keyword.
  const content = encoder.encode(`AIGC\0\0\0\0\0${JSON.stringify(label)}`);
  return insert(png, end, pngChunk('iTXt', content));
}

const xmpMark = 'http://ns.adobe.com/xap/1.0/\0';
const longestSegment = 65533;

/** Adds an XMP segment after the existing segments. */
function embedAigcIntoJpeg(jpeg: Bytes, label: JsonMap): Bytes {
  if (jpeg.length < 4 || jpeg[0] !== 0xff || jpeg[1] !== 0xd8) throw new Error('不是有效的 JPEG 文件');
  // Escaped, since "]]>" would end the CDATA section.
  const json = JSON.stringify(label).replaceAll(']]>', ']]\\u003e');
  const payload = encoder.encode(`${xmpMark}<x:xmpmeta xmlns:x="adobe:ns:meta/">
  <rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#">
    <rdf:Description xmlns:canvas="https://zenva.art/aigc/1.0/">
      <canvas:AIGC><![CDATA[${json}]]></canvas:AIGC>
    </rdf:Description>
  </rdf:RDF>
</x:xmpmeta>
`);
  if (payload.length > longestSegment) throw new Error('JPEG APP1 元数据过大');
  let at = 2;
  while (at + 4 < jpeg.length && jpeg[at] === 0xff && (jpeg[at + 1]! & 0xf0) === 0xe0) {
    const length = (jpeg[at + 2]! << 8) | jpeg[at + 3]!;
    if (length < 2) break;
    at += length + 2;
  }
  const segment = new Uint8Array(payload.length + 4);
  new DataView(segment.buffer).setUint32(0, (0xffe1 << 16) | (payload.length + 2));
  segment.set(payload, 4);
  return insert(jpeg, at, segment);
}

const insert = (bytes: Bytes, at: number, part: Bytes): Bytes =>
  joinBytes([bytes.subarray(0, at), part, bytes.subarray(at)]);
