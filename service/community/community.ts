import type { Family } from '../service.ts';
import { blacklist } from './blacklist.ts';
import { comments } from './comments.ts';
import { discovery } from './discovery.ts';
import { feedback } from './feedback.ts';
import { feeds } from './feeds.ts';
import { invitations } from './invitations.ts';
import { noticeboard } from './noticeboard.ts';
import { notifications } from './notifications.ts';
import { people } from './people.ts';
import { reactions } from './reactions.ts';
import { reports } from './reports.ts';
import { roleLists } from './roleLists.ts';
import { roleReactions } from './roleReactions.ts';
import { roles } from './roles.ts';
import { search } from './search.ts';
import { tags } from './tags.ts';
import { works } from './works.ts';

/** Keep the order: later migrations refer to the tables of earlier families. */
export const community: readonly Family[] = [
  blacklist,
  tags,
  works,
  roles,
  roleLists,
  roleReactions,
  comments,
  reactions,
  people,
  feeds,
  noticeboard,
  reports,
  notifications,
  search,
  discovery,
  invitations,
  feedback,
];
