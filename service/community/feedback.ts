import * as v from 'valibot';
import { bodyOf, ok } from '../reply.ts';
import type { Family } from '../service.ts';

const categories = [
  { id: 1, code: 'bug', name: '功能异常' },
  { id: 2, code: 'drawing', name: '绘画体验' },
  { id: 3, code: 'ai', name: 'AI创作' },
  { id: 4, code: 'community', name: '社区内容' },
  { id: 5, code: 'suggestion', name: '功能建议' },
  { id: 6, code: 'other', name: '其他' },
];
const limits = { multiSelect: true, maxSelectCount: 0, contentMaxLength: 200, imageMaxCount: 3 };

const text = v.optional(v.pipe(v.string(), v.maxLength(200)), '');
const suggestion = v.object({
  categoryCodes: v.pipe(
    v.array(v.picklist(categories.map(({ code }) => code))),
    v.maxLength(categories.length),
  ),
  content: v.pipe(v.string(), v.maxLength(limits.contentMaxLength), v.regex(/\S/)),
  images: v.optional(v.pipe(v.array(v.string()), v.maxLength(limits.imageMaxCount)), []),
  platform: text,
  appVersion: text,
  pagePath: text,
  sourceModule: text,
  traceId: text,
  clientTime: text,
});

/** Suggestions from users. Operators read them in the table. */
export const feedback: Family = ({ store, users, uploads }, { guests, members }) => {
  store.migrate('feedback');
  users.onEnd((userId) => store.run('delete from feedback where user_id = ?', userId));

  guests.get('/community/feedback/categories', (context) => ok(context, { categories, ...limits }));
  members.post('/community/feedback/submit', async (context) => {
    const { userId } = context.var;
    const { categoryCodes, content, images, ...circumstances } = await bodyOf(context, suggestion);
    const { id } = store.run(
      `insert into feedback (user_id, categories, content, images, circumstances, created_at)
         values (?, ?, ?, ?, ?, ?)`,
      userId,
      JSON.stringify(categoryCodes),
      content,
      JSON.stringify(uploads.keysOf(images, userId)),
      JSON.stringify(circumstances),
      new Date().toISOString(),
    );
    return ok(context, { ticketId: id, ticketNo: `FB${String(id).padStart(6, '0')}` });
  });
};
