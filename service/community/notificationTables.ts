/*
 * The database writes a notification whenever something is done that somebody has to hear of, and takes it back with it,
 * so none can be forgotten or outlive its reason. A new reason is a step of its own, made by "notifyOf".
 */

/** What a notification tells of; the numbers are those of its records. */
export const kind = { like: 1, collect: 2, comment: 3, reply: 4, follow: 5, official: 6 } as const;

/** What it was done to. */
export const target = { work: 1, comment: 2, user: 3, role: 5 } as const;

interface Reason {
  /** The row whose coming writes the notification, and whose going takes it back. */
  readonly table: string;
  /** "select" and "from" of who hears of it, the actor, the target and what it belongs to; "new" is the row. */
  readonly select: string;
  /** Which notifications the row "old" has brought. */
  readonly brought: string;
}

const reactionTo = (what: 'work' | 'comment' | 'role', type: number, table: string): Reason => ({
  table,
  select: `select user_id, new.user_id, ${type}, ${target[what]}, id,
      ${{ work: 'id, 0', comment: 'work_id, id', role: '0, 0' }[what]}
    from ${what}s where id = new.${what}_id and user_id <> new.user_id`,
  brought: `type = ${type} and target_type = ${target[what]} and target_id = old.${what}_id
    and actor_id = old.user_id`,
});

const notifyOf = ({ table, select, brought }: Reason) => `
  create trigger ${table}_notify after insert on ${table} begin
    insert into notifications (user_id, actor_id, type, target_type, target_id, work_id, comment_id) ${select};
  end;
  create trigger ${table}_unnotify after delete on ${table} begin
    delete from notifications where ${brought};
  end;`;

/** Finds what has to go without looking through all notifications. */
const quickEnds = `
  drop index notifications_of_work;
  drop index notifications_of_comment;
  create index notifications_of_work on notifications (work_id);
  create index notifications_of_comment on notifications (comment_id);
  drop trigger follows_unnotify;
  create trigger follows_unnotify after delete on follows begin
    delete from notifications where actor_id = old.follower_id and type = ${kind.follow}
      and target_id = old.follower_id and user_id = old.followed_id;
  end;`;

/** The index has all that it takes to count what is unread: rows needn't be looked up. */
const quickCounts = `
  drop index unread_notifications;
  create index unread_notifications on notifications (user_id, type, work_id, actor_id) where not is_read;`;

/** Whose unread notifications have become fewer, or others, until they are told. */
const recounts = `
  create table recounts (user_id integer primary key);
  create trigger notifications_read after update of is_read on notifications begin
    insert or ignore into recounts values (old.user_id);
  end;
  create trigger notifications_gone after delete on notifications when not old.is_read begin
    insert or ignore into recounts values (old.user_id);
  end;
  ${['insert', 'delete']
    .map((event) => {
      const row = event === 'insert' ? 'new' : 'old';
      return `create trigger blocks_${event}_recount after ${event} on blocks begin
        insert or ignore into recounts values (${row}.blocker_id), (${row}.blocked_id);
      end;`;
    })
    .join('')}`;

const roleLikes = notifyOf(reactionTo('role', kind.like, 'role_likes'));

const reasons: readonly Reason[] = [
  reactionTo('work', kind.like, 'work_likes'),
  reactionTo('work', kind.collect, 'collects'),
  reactionTo('comment', kind.like, 'comment_likes'),
  {
    table: 'follows',
    select: `select new.followed_id, new.follower_id, ${kind.follow}, ${target.user}, new.follower_id, 0, 0`,
    brought: `type = ${kind.follow} and target_id = old.follower_id and user_id = old.followed_id`,
  },
  {
    table: 'comments',
    // Whoever is answered hears of the reply; the work's author of all others.
    select: `select new.reply_to_user, new.user_id, ${kind.reply}, ${target.comment}, new.reply_to_id, new.work_id, new.id
      where new.reply_to_user <> new.user_id
      union all select user_id, new.user_id, ${kind.comment}, ${target.work}, id, id, new.id from works
      where id = new.work_id and user_id not in (new.user_id, coalesce(new.reply_to_user, 0))`,
    brought: 'comment_id = old.id',
  },
];

const tables = `
  create table notifications (
    id integer primary key autoincrement,
    user_id integer not null,
    actor_id integer not null,
    type integer not null,
    target_type integer not null,
    target_id integer not null,
    work_id integer not null,
    comment_id integer not null,
    created_at integer not null default (cast(unixepoch('subsec') * 1000 as integer)),
    is_read integer not null default 0,
    is_sent integer not null default 0,
    notice text not null default '{}'
  );
  create index notifications_of_user on notifications (user_id, type, id);
  create index unread_notifications on notifications (user_id, type, actor_id) where not is_read;
  create index notifications_to_send on notifications (id) where not is_sent;
  create index notifications_of_actor on notifications (actor_id, type, target_id);
  create index notifications_of_work on notifications (work_id) where work_id > 0;
  create index notifications_of_comment on notifications (comment_id) where comment_id > 0;

  ${reasons.map(notifyOf).join('')}
  create trigger comments_deleted_unnotify after update of is_deleted on comments begin
    delete from notifications where comment_id = old.id;
  end;
  create trigger works_unnotify after delete on works begin
    delete from notifications where work_id = old.id;
  end;
  create trigger works_reviewed after update of audit_status on works
  when new.audit_status = 2 and old.audit_status <> 2 begin
    insert into notifications (user_id, actor_id, type, target_type, target_id, work_id, comment_id, notice)
    values (new.user_id, 0, ${kind.official}, ${target.work}, new.id, new.id, 0, json_object(
      'title', '作品未通过审核',
      'content', '你的作品《' || new.title || '》未通过审核，其他人暂时看不到它。' || coalesce(new.audit_reason, ''),
      'channel', 'system', 'jumpType', 'work_detail', 'jumpTargetId', new.id));
  end;`;

/** The steps of the migration. */
export const notificationTables = [tables, roleLikes, quickEnds, recounts, quickCounts];
