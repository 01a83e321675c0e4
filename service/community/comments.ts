import type { Context } from 'hono';
import * as v from 'valibot';
import type { Family, Service } from '../service.ts';
import { authorsOf } from '../authors.ts';
import { readPage } from '../paging.ts';
import { badRequest, bodyOf, idOf, notFound, ok, queryOf } from '../reply.ts';
import { hiddenPeople } from './blacklist.ts';
import { commentLikes, reactionTable } from './reactionTables.ts';
import { checkWorkVisible } from './works.ts';

interface Row {
  readonly id: number;
  readonly work_id: number;
  readonly user_id: number;
  readonly parent_id: number;
  readonly reply_to_id: number | null;
  readonly created_at: number;
  readonly like_count: number;
  readonly reply_count: number;
  readonly is_deleted: 0 | 1;
  readonly content: string;
  /** Keys, as JSON. */
  readonly images: string;
}

interface ShownRow extends Row {
  readonly is_liked: 0 | 1;
  readonly is_liked_by_author: 0 | 1;
  readonly first_reply: number | null;
  /** Whom it answers, and with what; empty when that is gone or hidden from the viewer. */
  readonly answered_user: number | null;
  readonly answered_content: string | null;
  readonly answered_images: string | null;
}

const integer = v.pipe(v.number(), v.safeInteger());
const queryInteger = v.pipe(v.string(), v.toNumber(), v.safeInteger());

const query = v.object({
  workId: queryInteger,
  parentId: v.optional(queryInteger, '0'),
  highlightCommentId: v.optional(queryInteger),
  cursor: v.optional(v.string()),
});

const newComment = v.object({
  workId: integer,
  content: v.pipe(v.string(), v.maxLength(2000)),
  imageUrls: v.optional(v.pipe(v.array(v.string()), v.maxLength(9)), []),
  parentId: v.nullish(integer),
  replyToCommentId: v.nullish(integer),
  /** The same with each try, so that a comment whose answer was lost isn't there twice. */
  requestId: v.optional(v.pipe(v.string(), v.maxLength(64))),
});

const mostLines = 20;

/** Empty lines, and ever new ones, would push what others say off the screen. */
function inFewLines(text: string): string {
  const lines = text
    .split(/\r\n|[\n\r\v\f\u0085\u2028\u2029]/)
    .filter((line, index, all) => line.trim() !== '' || all[index - 1]?.trim());
  return [...lines.slice(0, mostLines - 1), lines.slice(mostLines - 1).join(' ')].join('\n').trimEnd();
}

const noComment = () => notFound('评论不存在或已删除');

/** For SQL on comments: what the viewer, ?1, may read. A thread is hidden with whoever has begun it. */
const readable = `(comments.user_id not in ${hiddenPeople} and not exists (
  select 1 from comments thread where thread.id = comments.parent_id and thread.user_id in ${hiddenPeople}))`;

/** A comment that the viewer may see, with its work; a deleted one is still there while it has replies. */
export function visibleComment(service: Service, viewerId: number | undefined, id: number): Row {
  const comment = service.store.get<Row>(
    `select * from comments where id = ?2 and not is_deleted and ${readable}`,
    viewerId ?? null,
    id,
  );
  if (!comment) throw noComment();
  checkWorkVisible(service, viewerId, comment.work_id);
  return comment;
}

/** What people say of a work, and the replies to it, which hang on the first comment of their thread. */
export const comments: Family = (service, { guests, members }) => {
  const { store, users, sessions, uploads } = service;
  store.migrate('comments', [tables]);

  /** One with replies stays as a place for them, and goes with the last. */
  const remove = ({ id, parent_id: parentId }: Row) => {
    store.run(`update comments set is_deleted = 1, content = '', images = '[]' where id = ?`, id);
    store.run('delete from comments where id in (?, ?) and is_deleted and reply_count = 0', id, parentId);
  };
  users.onEnd((userId) => {
    const some = 'select * from comments where user_id = ? and not is_deleted limit 100';
    const found = store.all<Row>(some, userId);
    found.forEach(remove);
    return found.length > 0;
  });

  guests.get('/community/comments', (context) => {
    const viewerId = sessions.visitorId(context);
    const { workId, parentId, highlightCommentId: highlighted, cursor } = queryOf(context, query);
    checkWorkVisible(service, viewerId, workId);
    // Comments by how much they move people, replies as they were said.
    const [place, order] = parentId === 0 ? ['heat <', 'heat desc'] : ['id >', 'id'];
    const start = { place: parentId === 0 ? Infinity : 0 };
    const page = readPage(context, start, ({ place: after }, limit) =>
      store.all<{ readonly id: number; readonly place: number }>(
        `select id, ${place.split(' ')[0]} as place from comments
         where work_id = ?2 and parent_id = ?3 and ${place} ?4 and ${readable}
         order by ${order} limit ?5`,
        viewerId ?? null,
        workId,
        parentId,
        after,
        limit,
      ),
    );
    const ids = page.items.map((row) => row.id);
    if (highlighted !== undefined && !cursor && !ids.includes(highlighted)) {
      const isHere = store.get(
        `select 1 from comments where id = ?2 and work_id = ?3 and parent_id = ?4 and ${readable}`,
        viewerId ?? null,
        highlighted,
        workId,
        parentId,
      );
      if (isHere) ids.unshift(highlighted);
    }
    return ok(context, { ...page, items: commentsOf(service, context, viewerId, ids) });
  });

  members
    .post('/community/comments', async (context) => {
      const { userId } = context.var;
      users.checkMayAct(userId);
      const { workId, content, imageUrls, requestId = null, ...given } = await bodyOf(context, newComment);
      const images = uploads.keysOf(imageUrls, userId);
      if (content.trim() === '' && images.length === 0) throw badRequest('评论内容不能为空');
      const id = store.transaction(() => {
        const known = store.get<Row>(
          'select id from comments where user_id = ? and request_id = ?',
          userId,
          requestId,
        );
        if (known) return known.id;
        checkWorkVisible(service, userId, workId);
        const answeredId = given.replyToCommentId ?? given.parentId;
        const answered = answeredId ? visibleComment(service, userId, answeredId) : undefined;
        if (answered && answered.work_id !== workId) throw noComment();
        return store.run(
          `insert into comments (work_id, user_id, request_id, parent_id, reply_to_id, reply_to_user, created_at,
             content, images) values (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
          workId,
          userId,
          requestId,
          answered ? answered.parent_id || answered.id : 0,
          answered?.id ?? null,
          answered?.user_id ?? null,
          Date.now(),
          inFewLines(content),
          JSON.stringify(images),
        ).id;
      });
      return ok(context, { id });
    })
    .post('/community/comments/:id{\\d+}/delete', (context) => {
      const { userId } = context.var;
      store.transaction(() => {
        const comment = store.get<Row & { readonly author: number }>(
          `select comments.*, works.user_id as author from comments join works on works.id = work_id
           where comments.id = ? and not is_deleted`,
          idOf(context),
        );
        // One that is gone already may have been deleted by a request whose answer was lost.
        if (!comment) return;
        if (userId !== comment.user_id && userId !== comment.author) throw noComment();
        remove(comment);
      });
      return ok(context, { success: true });
    });
};

/** Comments as the app reads them, in the order of their ids; each with its first reply. */
function commentsOf(
  service: Service,
  context: Context,
  viewerId: number | undefined,
  ids: readonly number[],
): readonly object[] {
  const { store, uploads } = service;
  const rows = store.all<ShownRow>(
    `select comments.*,
       exists (select 1 from comment_likes where comment_id = comments.id and user_id = ?1) as is_liked,
       exists (select 1 from comment_likes join works on works.id = comments.work_id
         where comment_id = comments.id and comment_likes.user_id = works.user_id) as is_liked_by_author,
       (select min(id) from comments reply where parent_id = comments.id and user_id not in ${hiddenPeople})
         as first_reply,
       iif(comments.reply_to_user in ${hiddenPeople}, null, comments.reply_to_user) as answered_user,
       answered.content as answered_content, answered.images as answered_images
     from json_each(?2) page join comments on comments.id = page.value
     left join comments answered on answered.id = comments.reply_to_id and not answered.is_deleted
       and answered.user_id not in ${hiddenPeople}
     order by page.key`,
    viewerId ?? null,
    JSON.stringify(ids),
  );
  const userIds = rows.flatMap((row) => [row.user_id, row.answered_user ?? row.user_id]);
  const authors = authorsOf(service, context, userIds, viewerId);
  const urlsOf = (keys: string) => (JSON.parse(keys) as string[]).map((key) => uploads.urlOf(context, key));
  const replyIds = rows.flatMap((row) => row.first_reply ?? []);
  const replies = replyIds.length > 0 ? commentsOf(service, context, viewerId, replyIds) : [];
  const replyOf = new Map(replyIds.map((id, index) => [id, replies[index]!]));

  return rows.map((row) => {
    const answered = authors.get(row.answered_user ?? 0);
    return {
      id: row.id,
      workId: row.work_id,
      userId: row.user_id,
      parentId: row.parent_id,
      content: row.content,
      likeCount: row.like_count,
      createdAt: new Date(row.created_at).toISOString(),
      replyCount: row.reply_count,
      imageUrls: urlsOf(row.images),
      isDeleted: row.is_deleted === 1,
      liked: row.is_liked === 1,
      likedByAuthor: row.is_liked_by_author === 1,
      replies: row.first_reply === null ? [] : [replyOf.get(row.first_reply)],
      author: authors.get(row.user_id),
      replyToUserId: row.answered_user,
      replyToUserName: answered?.nickname ?? null,
      replyToCommentId: row.reply_to_id,
      replyTo: answered && {
        id: row.reply_to_id,
        userId: row.answered_user,
        content: row.answered_content ?? '',
        imageUrls: urlsOf(row.answered_images ?? '[]'),
        deleted: row.answered_content === null,
        author: answered,
      },
    };
  });
}

const tables = `
  create table comments (
    id integer primary key autoincrement,
    work_id integer not null,
    user_id integer not null,
    request_id text,
    parent_id integer not null,
    reply_to_id integer,
    reply_to_user integer,
    created_at integer not null,
    like_count integer not null default 0,
    reply_count integer not null default 0,
    is_deleted integer not null default 0,
    heat integer as (cast(created_at + 86400000 * log2(1 + like_count + reply_count) as integer) * 1000 + id % 1000),
    content text not null,
    images text not null,
    unique (user_id, request_id)
  );
  create index comments_by_heat on comments (work_id, parent_id, heat);
  create index comments_of_parent on comments (parent_id, id);
  create index comments_of_user on comments (user_id, id);
  ${reactionTable(commentLikes)}

  create trigger comments_insert_counts after insert on comments begin
    update works set comment_count = comment_count + 1 where id = new.work_id;
    update comments set reply_count = reply_count + 1 where id = new.parent_id;
  end;
  create trigger comments_deleted_counts after update of is_deleted on comments begin
    update works set comment_count = comment_count - 1 where id = new.work_id;
    update comments set reply_count = reply_count - 1 where id = new.parent_id;
  end;
  create trigger comments_end_with_works after delete on works begin
    delete from comments where work_id = old.id;
  end;`;
