/*
 * Checks the picture tasks from end to end: an SVG is rendered with sharp, uploaded, sent as a
 * task and followed to its last event, and then single pixels of the result are examined. Two
 * tests use Tasks on its own to check the order and the time limit of tasks. Drawings are 400 by
 * 300, so where the result has that size, the coordinates in the assertions are those of the SVG.
 */
import { setImmediate } from 'node:timers/promises';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { testCommunity, type Member } from '../../scripts/testCommunity.ts';
import type { Ticket } from '../uploads.ts';
import { Tasks } from './tasks.ts';
import { localWorkflows } from './workflows.ts';

const { join } = testCommunity();

/**
 * The paper is opaque white. If a pixel of a result is transparent, the workflow has made it so.
 */
const drawing = (shapes: string) =>
  sharp(
    Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="400" height="300">
    <rect width="400" height="300" fill="white"/>${shapes}</svg>`),
  )
    .png()
    .toBuffer();

/**
 * Asks for a ticket, then puts the bytes to its URL. The returned key is the name by which a task
 * refers to the picture.
 */
const upload = async (member: Member, picture: Promise<Buffer>): Promise<string> => {
  const ticket = (await member.call('/comfy/upload-url', {
    contentType: 'image/png',
    fileName: 'a.png',
  })) as Ticket;
  await fetch(ticket.uploadUrl, { method: 'PUT', body: new Uint8Array(await picture) });
  return ticket.objectKey;
};

/** With the effect's initial strength, like in the app. */
const task = (objectKey: string, workflowId: string, params: object = {}) => {
  // An ID without a local workflow, such as 'gone' below, gets 1, which the schema accepts. So the
  // request gets as far as the search for its workflow.
  const cfgScale = localWorkflows.find(({ id }) => id === workflowId)?.denoise ?? 1;
  // Each call makes a new clientNonce. To repeat a request, a test has to send the same body
  // again.
  return {
    objectKey,
    workflowId,
    taskType: 1,
    clientNonce: crypto.randomUUID(),
    params: { prompt: '', width: 400, height: 300, cfgScale, ...params },
  };
};

/** All events of the stream. */
async function follow(member: Member, taskId: string): Promise<readonly Record<string, unknown>[]> {
  const response = await member.send(`/comfy/stream/sse?taskId=${taskId}`);
  // The response ends with the task, so text() waits for the last event. Pings begin with a colon
  // and don't match.
  return [...(await response.text()).matchAll(/^data: (.*)$/gm)].map(
    ([, json]) => JSON.parse(json!) as Record<string, unknown>,
  );
}

/**
 * Resolves to the final event, which has an outputUrl if the task succeeded and an errorMsg if it
 * failed.
 */
async function run(member: Member, body: object): Promise<Record<string, unknown>> {
  const { taskId } = (await member.call('/comfy/tasks', body)) as { taskId: string };
  return (await follow(member, taskId)).at(-1)!;
}

async function pixelsOf(url: unknown) {
  const { data, info } = await sharp(Buffer.from(await (await fetch(url as string)).arrayBuffer()))
    .ensureAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  // With alpha ensured, a pixel takes four bytes. In a picture 400 wide, (160, 220) starts at byte
  // (220 * 400 + 160) * 4 = 352640.
  return (x: number, y: number) => [...data.subarray((y * info.width + x) * 4, (y * info.width + x) * 4 + 4)];
}

test('dabs of colour fill their own shapes, without leaking through gaps', async () => {
  const [member] = await join(1);
  // The outline on the right is open between x = 290 and 293 in its top edge. The brown dab is 16
  // wide around y = 150, so it covers the rows from 142 on.
  const picture = drawing(`<g fill="none" stroke="#222" stroke-width="5">
      <rect x="40" y="60" width="140" height="180"/>
      <path d="M290 60H220V240H360V60H293"/>
    </g>
    <path d="M80 150h50M70 80h0" stroke="#e04030" stroke-width="16" stroke-linecap="round"/>
    <path d="M260 150h50" stroke="#5b3a2e" stroke-width="16"/>`);
  const { outputUrl } = await run(member, task(await upload(member, picture), 'flat-colours'));
  const at = await pixelsOf(outputUrl);
  // A precision of -1.2 allows differences below 10 ** 1.2 / 2, which is about 7.9. For 224, the
  // values 217 to 231 pass.
  const near = (color: readonly number[]) => color.map((value) => expect.closeTo(value, -1.2));
  // A corner of the left shape, far from both red dabs, so the colour must have spread there.
  expect(at(160, 220)).toEqual(near([224, 64, 48, 255]));
  // Also at the edge of the dark dab, which isn't a line.
  for (const y of [80, 142, 150]) expect(at(285, y)).toEqual(near([91, 58, 46, 255]));
  // This point lies above the shapes and between them. It stays transparent only if no colour has
  // come out.
  expect(at(200, 20)[3]).toBe(0);
});

// All of these have a hue, so neither hue nor darkness alone marks them as lines. #5d2018 is close
// to the brown dab of the test above, but here the stroke is 8 pixels wide instead of 16.
test.each(['#3f0901', '#2b1a10', '#5d2018', '#1a2a55'])(
  'thick lines in the dark colour %s are lines, not dabs',
  async (color) => {
    const [member] = await join(1);
    const picture =
      drawing(`<rect x="100" y="60" width="200" height="180" fill="none" stroke="${color}" stroke-width="8"/>
      <path d="M180 150h30" stroke="#e04030" stroke-width="14"/>`);
    const { outputUrl } = await run(member, task(await upload(member, picture), 'flat-colours'));
    const at = await pixelsOf(outputUrl);
    // The corner inside the outline has to take the colour of the red dab, not that of the line
    // next to it.
    expect(at(120, 220)).toEqual([224, 64, 48, 255].map((value) => expect.closeTo(value, -1.2)));
    expect(at(50, 30)[3]).toBe(0);
  },
);

test('dabs of colour fill a pencil sketch on scanned paper', async () => {
  const [member] = await join(1);
  // The paper's red falls from 232 at the left edge to 144 at the right. The pencil line at x =
  // 100 comes to 0.4 * 68 + 0.6 * 210 = 153, which is lighter than the paper at the right. So one
  // fixed brightness can't tell lines from paper.
  const picture =
    drawing(`<linearGradient id="paper"><stop stop-color="#e8e2d4"/><stop offset="1" stop-color="#908a80"/></linearGradient>
    <rect width="400" height="300" fill="url(#paper)"/>
    <rect x="100" y="60" width="200" height="180" fill="none" stroke="#444" stroke-opacity="0.4" stroke-width="2"/>
    <path d="M180 150h30" stroke="#e04030" stroke-width="14"/>`);
  const { outputUrl } = await run(member, task(await upload(member, picture), 'flat-colours'));
  const at = await pixelsOf(outputUrl);
  // One point on the lighter side of the paper and one on the darker side, both away from the dab.
  for (const x of [120, 280]) {
    expect(at(x, 220)).toEqual([224, 64, 48, 255].map((value) => expect.closeTo(value, -1.2)));
  }
  expect(at(50, 30)[3]).toBe(0);
});

// The last row has only greys, in strokes of 40 pixels, so a painting has to be recognised without
// any hue, too.
test.each([
  ['clean-lines', 5, ['#f08030', '#7a3008', '#ffb060', '#6a9a40']],
  ['flat-colours', 5, ['#f08030', '#7a3008', '#ffb060', '#6a9a40']],
  ['flat-colours', 40, ['#777777', '#444444', '#aaaaaa', '#bbbbbb']],
])('%s refuses a painting, strokes of %i pixels in %s', async (workflow, width, colors) => {
  const [member] = await join(1);
  const strokes = Array.from({ length: 400 }, (_, i) => {
    // Scatters the strokes in the same way on every run: number 11 starts at (407 % 400, 671 %
    // 300) = (7, 71). As 37 and 400 have no common factor, no two strokes start at the same x.
    const [x, y] = [(i * 37) % 400, (i * 61) % 300];
    return `<path d="M${x} ${y}l9 30" stroke="${colors[i % 4]}" stroke-width="${width}"/>`;
  });
  const painting = await upload(member, drawing(strokes.join('')));
  // It isn't enough to fail: the message must advise hiding the layer with the colours.
  expect(await run(member, task(painting, workflow))).toMatchObject({
    errorMsg: expect.stringContaining('隐藏上色图层'),
  });
});

test('cleaning up a sketch leaves only lines', async () => {
  const [member] = await join(1);
  const picture = drawing(`<rect width="400" height="300" fill="#d8d2c4"/>
    <path d="M40 150H360" stroke="#555" stroke-width="4"/><path d="M40 250H360" stroke="#c9c6c0" stroke-width="2"/>`);
  const { outputUrl } = await run(member, task(await upload(member, picture), 'clean-lines'));
  const at = await pixelsOf(outputUrl);
  expect(at(200, 150)[3]).toBeGreaterThan(200);
  // Bare paper and the faint line both vanish. That line is only 15, 12 and 4 levels darker than
  // the paper in red, green and blue.
  expect([at(200, 80)[3], at(200, 250)[3]]).toEqual([0, 0]);
});

test('cleaning up keeps filled areas, but leaves out soft shading', async () => {
  const [member] = await join(1);
  // The middle of the shading, #333, is darker than the filled circle, #444. So darkness alone
  // can't decide what is kept.
  const picture =
    drawing(`<radialGradient id="shade"><stop stop-color="#333"/><stop offset="1" stop-color="#fff"/></radialGradient>
    <circle cx="110" cy="150" r="50" fill="url(#shade)"/><circle cx="280" cy="150" r="15" fill="#444"/>`);
  const { outputUrl } = await run(member, task(await upload(member, picture), 'clean-lines'));
  const at = await pixelsOf(outputUrl);
  expect([at(110, 150)[3], at(125, 150)[3]]).toEqual([0, 0]);
  // (290, 140) is about 14.1 pixels from the centre of the circle, just inside its radius of 15,
  // so it is filled up to the edge.
  expect([at(280, 150)[3], at(290, 140)[3]]).toEqual([255, 255]);
});

test('changing the light keeps the lines of a drawing', async () => {
  const [member] = await join(1);
  const picture = drawing(`<rect width="400" height="300" fill="#f90"/>
    <path d="M40 150H360" stroke="#111" stroke-width="2"/><path d="M40 250H360" stroke="#36f" stroke-width="2"/>`);
  const { outputUrl } = await run(
    member,
    task(await upload(member, picture), 'img2img-final-v1', { prompt: '黄昏' }),
  );
  const at = await pixelsOf(outputUrl);
  const [red] = at(200, 100);
  // Before the change, red is 255 on the orange, 17 on the dark line and 51 on the blue one. Lines
  // only 2 pixels wide would rise above half if the result were blurred.
  for (const y of [150, 250]) expect(at(200, y)[0]).toBeLessThan(red! / 2);
});

test('a task that can’t be done fails with a message that says why', async () => {
  const [member, other] = await join(2);
  const [blank, drawn] = await Promise.all([
    upload(member, drawing('')),
    upload(member, drawing('<circle cx="200" cy="150" r="60"/>')),
  ]);
  expect(await run(member, task(blank, 'clean-lines'))).toMatchObject({
    errorMsg: '画布还是空白的，请先画几笔',
  });
  const uncoloured = await upload(member, drawing('<path d="M40 150H360" stroke="#222" stroke-width="4"/>'));
  expect(await run(member, task(uncoloured, 'flat-colours'))).toMatchObject({
    errorMsg: expect.stringContaining('还没有可以铺开的颜色'),
  });
  // In real-time mode, an unfinished drawing isn't an error.
  await member.call('/comfy/realtime', { enabled: true, workflowId: 'flat-colours' });
  expect(await run(member, task(uncoloured, 'flat-colours'))).toMatchObject({ status: 'completed' });
  // No mask is sent along, so the message has to ask for a selection.
  expect(await run(member, task(drawn, 'repair'))).toMatchObject({
    errorMsg: expect.stringContaining('选区'),
  });
  expect(await run(member, task(blank, 'img2img-final-v1', { prompt: '一只猫' }))).toMatchObject({
    errorMsg: expect.stringContaining('不能按文字画出新内容'),
  });
  // Neither the key of somebody else's picture nor a path that starts with the user's own ID and
  // climbs out with ../ leads to the file.
  for (const key of [drawn, `x/${other.id}/../../../uploads/${drawn}`]) {
    expect(await other.ask('/comfy/tasks', task(key, 'manga'))).toMatchObject({ code: 404_100 });
  }
  expect(await member.ask('/comfy/tasks', task(drawn, 'gone'))).toMatchObject({ code: 400 });
  // An unknown task isn't an HTTP error: the stream opens, brings one event with the message and
  // ends.
  expect(await follow(member, 'unknown')).toMatchObject([{ errorMsg: '任务已失效，请重新生成' }]);
});

test('a repeated request starts no second task, and a result can be read twice', async () => {
  const [member, other] = await join(2);
  const body = task(await upload(member, drawing('<circle cx="200" cy="150" r="60"/>')), 'manga');
  // Both requests carry the same clientNonce and are under way at the same time.
  const [first, second] = (await Promise.all([1, 2].map(() => member.call('/comfy/tasks', body)))) as {
    taskId: string;
  }[];
  expect(second).toEqual(first);
  // The second stream is opened only after the first has ended, so it finds a finished task and
  // brings nothing but the last event.
  const [end, again] = [await follow(member, first!.taskId), await follow(member, first!.taskId)];
  expect(again).toEqual(end.slice(-1));
  expect(await follow(other, first!.taskId)).toMatchObject([{ errorCode: 'TASK_NOT_FOUND' }]);
});

test('a user with many tasks doesn’t hold up others', async () => {
  const tasks = new Tasks();
  const begun: number[] = [];
  const start = (userId: number) =>
    tasks.start(userId, crypto.randomUUID(), async () => {
      begun.push(userId);
      // Keeps a task from ending in the same turn of the event loop in which it begins.
      await setImmediate();
      return '';
    });
  for (let sent = 0; sent < 5; sent += 1) start(1);
  // Five tasks of this user are unfinished, so the sixth is refused at once instead of being
  // queued.
  expect(() => start(1)).toThrow('前面还有任务');
  start(2);
  // User 2 sends last but begins second, ahead of the four tasks that user 1 still has waiting.
  await expect.poll(() => begun).toEqual([1, 2, 1, 1, 1, 1]);
});

test('a server that never answers holds up only its own tasks', async () => {
  // The time limit of a task runs on these two. Everything else, such as Date, stays real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const tasks = new Tasks();
    const events: unknown[] = [];
    const follow = (id: string) => tasks.follow(1, id, '', (event) => events.push(event), vi.fn());
    // Settles only when its signal is aborted, like a request to a server that never answers.
    const never = (_: unknown, signal: AbortSignal) =>
      new Promise<string>((_, reject) => signal.addEventListener('abort', () => reject(new Error('ended'))));
    follow(tasks.start(1, 'never', never, 'remote'));
    // Belongs to the same user, but has another place, so it finishes while the first task still
    // hangs.
    follow(tasks.start(1, 'quick', async () => 'made', 'local'));
    await vi.advanceTimersByTimeAsync(1);
    expect(events.at(-1)).toMatchObject({ status: 'completed', outputUrl: 'made' });
    // Far enough to pass the time limit, which aborts the hanging task.
    await vi.advanceTimersByTimeAsync(250_000);
    expect(events.at(-1)).toMatchObject({ errorMsg: '生成超时，请稍后重试' });
    // The remote place has to be free again after the timeout, or this task would never begin.
    follow(tasks.start(1, 'next', async () => 'made too', 'remote'));
    await vi.advanceTimersByTimeAsync(1);
    expect(events.at(-1)).toMatchObject({ outputUrl: 'made too' });
  } finally {
    // Has to happen after a failed assertion, too. Otherwise the next test would wait on timers
    // that nobody advances.
    vi.useRealTimers();
  }
});

test('the sheet with three views starts with the role’s picture, even on an empty canvas', async () => {
  const [member] = await join(1);
  const [canvas, role] = await Promise.all(
    ['', '<rect x="160" y="30" width="80" height="240" fill="#c02030"/>'].map((shapes) =>
      upload(member, drawing(shapes)),
    ),
  );
  const size = { prompt: '角色标准三视图', width: 600, height: 300 };
  const order = (objectKeys: readonly string[]) => ({
    ...task(canvas!, 'ref-dev', { ...size, referenceImage: { objectKeys } }),
    taskType: 3,
  });
  const { outputUrl } = await run(member, order([role!]));
  const at = await pixelsOf(outputUrl);
  // x = 100 is the middle of the first third of the sheet. The role's #c02030 has 192 red and 48
  // blue, a difference of 144, while white paper would have none.
  expect(at(100, 150)[0]).toBeGreaterThan(at(100, 150)[2]! + 100);
  // In the middle of the last third, it is enough that the paper is no longer white.
  expect(at(500, 150)[0]).toBeLessThan(250);
  expect(await run(member, order([]))).toMatchObject({ errorMsg: expect.stringContaining('角色') });
});
