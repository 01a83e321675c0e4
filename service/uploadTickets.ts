import * as v from 'valibot';
import type { Family } from './api.ts';
import { bodyOf, ok } from './reply.ts';

const file = v.object({ contentType: v.string() });

/** Hands out leave to upload the pictures of works, comments, reports and feedback. */
export const uploadTickets: Family = ({ uploads }, { members }) => {
  for (const kind of ['works', 'comments', 'reports', 'feedback']) {
    members.post(`/community/${kind}/upload-url`, async (context) => {
      const { contentType } = await bodyOf(context, file);
      return ok(context, uploads.ticket(context, kind, context.var.userId, contentType));
    });
  }
};
