import * as v from 'valibot';
import { bodyOf, ok } from './reply.ts';
import type { Family } from './service.ts';

/** Who asks below a path may upload a file of this kind. */
const kinds = {
  'community/works': 'works',
  'community/roles': 'roles',
  'community/comments': 'comments',
  'community/reports': 'reports',
  'community/feedback': 'feedback',
  'users/avatar': 'avatars',
  'users/profile-background': 'backgrounds',
};

const file = v.object({ contentType: v.string() });

/** Hands out leave to upload pictures and films. */
export const uploadTickets: Family = ({ uploads }, { members }) => {
  for (const [path, kind] of Object.entries(kinds)) {
    members.post(`/${path}/upload-url`, async (context) => {
      const { contentType } = await bodyOf(context, file);
      return ok(context, uploads.ticket(context, kind, context.var.userId, contentType));
    });
  }
};
