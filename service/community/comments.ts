import * as v from 'valibot';
import { readPage } from '../paging.ts';
import { badRequest, bodyOf, idOf, integer, ok, queryInteger, queryOf } from '../reply.ts';
import type { Family } from '../service.ts';
import { type CommentRow, commentsOf, listedComments, noComment, visibleComment } from './commentRecords.ts';
import { checkWorkVisible } from './workRecords.ts';

const query = v.object({
  workId: queryInteger,
  parentId: v.optional(queryInteger, '0'),
  highlightCommentId: v.optional(queryInteger),
  cursor: v.optional(v.string()),
});

/** The same for each attempt, so that a comment isn't posted twice after a lost answer. */
const requestKey = v.pipe(v.string(), v.maxLength(64));

const newComment = v.object({
  workId: integer,
  content: v.pipe(v.string(), v.maxLength(2000)),
  imageUrls: v.optional(v.pipe(v.array(v.string()), v.maxLength(9)), []),
  parentId: v.nullish(integer),
  replyToCommentId: v.nullish(integer),
  requestId: v.optional(requestKey),
});

const maxLines = 20;

/** Keeps long runs of line breaks from pushing other comments off the screen. */
function limitLines(text: string): string {
  const lines = text
    .split(/\r\n|[\n\r\v\f\u0085\u2028\u2029]/)
    .filter((line, index, all) => line.trim() !== '' || all[index - 1]?.trim());
  return [...lines.slice(0, maxLines - 1), lines.slice(maxLines - 1).join(' ')].join('\n').trimEnd();
}

/** Comments on works, and their replies. Every reply belongs to the first comment of its thread. */
export const comments: Family = (service, { guests, members }) => {
  const { store, users, sessions, uploads } = service;
  store.migrate('comments');

  /** A comment with replies stays as an empty row until the last of them is deleted. */
  const remove = ({ id, parent_id: parentId }: CommentRow) => {
    store.run(`update comments set is_deleted = 1, content = '', images = '[]' where id = ?`, id);
    store.run('delete from comments where id in (?, ?) and is_deleted and reply_count = 0', id, parentId);
  };
  users.onEnd((userId) => {
    const some = 'select * from comments where user_id = ? and not is_deleted limit 100';
    const found = store.all<CommentRow>(some, userId);
    found.forEach(remove);
    return found.length > 0;
  });

  guests.get('/community/comments', (context) => {
    const viewerId = sessions.viewerId(context);
    const { workId, parentId, highlightCommentId: highlighted, cursor } = queryOf(context, query);
    checkWorkVisible(service, viewerId, workId);
    // Comments by popularity, replies by age.
    const [column, next, order, start] =
      parentId === 0 ? ['heat', '<', 'desc', Infinity] : ['id', '>', 'asc', 0];
    const page = readPage(context, { place: start }, ({ place }, limit) =>
      store.all<{ readonly id: number; readonly place: number }>(
        `select id, ${column} as place from comments
         where work_id = ?2 and parent_id = ?3 and ${column} ${next} ?4 and ${listedComments}
         order by ${column} ${order} limit ?5`,
        viewerId ?? null,
        workId,
        parentId,
        place,
        limit,
      ),
    );
    const ids = page.items.map((row) => row.id);
    if (highlighted !== undefined && !cursor && !ids.includes(highlighted)) {
      const isHere = store.get(
        `select 1 from comments where id = ?2 and work_id = ?3 and parent_id = ?4 and ${listedComments}`,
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
      const id = store.once('comments', userId, requestId, () => {
        checkWorkVisible(service, userId, workId);
        const answeredId = given.replyToCommentId ?? given.parentId;
        const answered = answeredId ? visibleComment(service, userId, answeredId) : undefined;
        if (answered && answered.work_id !== workId) throw noComment();
        uploads.countWritten(userId, 'comments');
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
          limitLines(content),
          JSON.stringify(images),
        ).id;
      });
      return ok(context, { id });
    })
    .post('/community/comments/:id{\\d+}/delete', (context) => {
      const { userId } = context.var;
      store.transaction(() => {
        const comment = store.get<CommentRow & { readonly author: number }>(
          `select comments.*, works.user_id as author from comments join works on works.id = work_id
           where comments.id = ? and not is_deleted`,
          idOf(context),
        );
        // Deleting again isn't an error: the first answer may have been lost.
        if (!comment) return;
        if (userId !== comment.user_id && userId !== comment.author) throw noComment();
        store.retireRequest(comment.user_id, comment.request_id);
        remove(comment);
      });
      return ok(context, { success: true });
    })
    // Deletes a comment whose sender never got its id, or keeps it from appearing if it is still on its way.
    .post('/community/comments/withdraw', async (context) => {
      const { userId } = context.var;
      const { requestId } = await bodyOf(context, v.object({ requestId: requestKey }));
      store.transaction(() => {
        store.retireRequest(userId, requestId);
        const comment = store.get<CommentRow>(
          'select * from comments where user_id = ? and request_id = ? and not is_deleted',
          userId,
          requestId,
        );
        if (comment) remove(comment);
      });
      return ok(context, { success: true });
    });
};
