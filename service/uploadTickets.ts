import * as v from 'valibot';
import { bodyOf, ok } from './reply.ts';
import type { Family } from './service.ts';
import { hour } from './times.ts';

/** The folder of the uploaded file, by the path at which the app asks for a ticket. */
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

/** Issues the tickets with which the app uploads pictures and videos. Deletes files that are no longer used. */
export const uploadTickets: Family = ({ store, uploads: { cleaner }, uploads, every }, { members }) => {
  store.migrate('uploads');
  const report = (error: unknown) => console.error('Unused files', error);
  const clean = () => cleaner.clean().catch(report);
  void cleaner.addUnknown().then(clean, report);
  every(hour, () => void clean());

  for (const [path, kind] of Object.entries(kinds)) {
    members.post(`/${path}/upload-url`, async (context) => {
      const { contentType } = await bodyOf(context, file);
      return ok(context, uploads.ticket(context, kind, context.var.userId, contentType));
    });
  }
};
