import * as v from 'valibot';
import { bodyOf, integer, ok } from '../reply.ts';
import type { Family } from '../service.ts';
import { visibleComment } from './commentRecords.ts';
import { checkWorkVisible } from './workRecords.ts';

/** `targetType`: 1 is a work, 2 a comment, 3 a person. */
const report = v.object({
  targetId: integer,
  targetType: v.picklist([1, 2, 3]),
  reason: v.pipe(v.string(), v.trim(), v.minLength(1), v.maxLength(500)),
  images: v.optional(v.pipe(v.array(v.string()), v.maxLength(3)), []),
});

/** Reports of works, comments and people. Operators read them in the table. */
export const reports: Family = (service, { members }) => {
  const { store, users, uploads } = service;
  store.migrate('reports');
  users.onEnd((userId) => store.run('delete from reports where user_id = ?', userId));

  members.post('/community/reports', async (context) => {
    const { userId } = context.var;
    const { targetId, targetType, reason, images } = await bodyOf(context, report);
    if (targetType === 1) checkWorkVisible(service, userId, targetId);
    else if (targetType === 2) visibleComment(service, userId, targetId);
    else users.findExisting(targetId);
    const { id } = store.run(
      `insert into reports (user_id, target_type, target_id, reason, images, created_at) values (?, ?, ?, ?, ?, ?)`,
      userId,
      targetType,
      targetId,
      reason,
      JSON.stringify(uploads.keysOf(images, userId)),
      new Date().toISOString(),
    );
    return ok(context, { id });
  });
};
