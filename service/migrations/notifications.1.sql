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

create trigger work_likes_notify after insert on work_likes begin
  insert into notifications (user_id, actor_id, type, target_type, target_id, work_id, comment_id)
    select user_id, new.user_id, 1, 1, id, id, 0 from works where id = new.work_id and user_id <> new.user_id;
end;

create trigger work_likes_unnotify after delete on work_likes begin
  delete from notifications
    where type = 1 and target_type = 1 and target_id = old.work_id and actor_id = old.user_id;
end;

create trigger collects_notify after insert on collects begin
  insert into notifications (user_id, actor_id, type, target_type, target_id, work_id, comment_id)
    select user_id, new.user_id, 2, 1, id, id, 0 from works where id = new.work_id and user_id <> new.user_id;
end;

create trigger collects_unnotify after delete on collects begin
  delete from notifications
    where type = 2 and target_type = 1 and target_id = old.work_id and actor_id = old.user_id;
end;

create trigger comment_likes_notify after insert on comment_likes begin
  insert into notifications (user_id, actor_id, type, target_type, target_id, work_id, comment_id)
    select user_id, new.user_id, 1, 2, id, work_id, id from comments
    where id = new.comment_id and user_id <> new.user_id;
end;

create trigger comment_likes_unnotify after delete on comment_likes begin
  delete from notifications
    where type = 1 and target_type = 2 and target_id = old.comment_id and actor_id = old.user_id;
end;

create trigger follows_notify after insert on follows begin
  insert into notifications (user_id, actor_id, type, target_type, target_id, work_id, comment_id)
    select new.followed_id, new.follower_id, 5, 3, new.follower_id, 0, 0;
end;

create trigger follows_unnotify after delete on follows begin
  delete from notifications where type = 5 and target_id = old.follower_id and user_id = old.followed_id;
end;

create trigger comments_notify after insert on comments begin
  insert into notifications (user_id, actor_id, type, target_type, target_id, work_id, comment_id)
    select new.reply_to_user, new.user_id, 4, 2, new.reply_to_id, new.work_id, new.id
    where new.reply_to_user <> new.user_id
    union all select user_id, new.user_id, 3, 1, id, id, new.id from works
    where id = new.work_id and user_id not in (new.user_id, coalesce(new.reply_to_user, 0));
end;

create trigger comments_unnotify after delete on comments begin
  delete from notifications where comment_id = old.id;
end;

create trigger comments_deleted_unnotify after update of is_deleted on comments begin
  delete from notifications where comment_id = old.id;
end;

create trigger works_unnotify after delete on works begin
  delete from notifications where work_id = old.id;
end;

create trigger works_reviewed after update of audit_status on works when new.audit_status = 2
  and old.audit_status <> 2
begin
  insert into notifications (user_id, actor_id, type, target_type, target_id, work_id, comment_id, notice)
    values (new.user_id, 0, 6, 1, new.id, new.id, 0, json_object(
      'title', '作品未通过审核',
      'content', '你的作品《' || new.title || '》未通过审核，其他人暂时看不到它。' || coalesce(new.audit_reason, ''),
      'channel', 'system', 'jumpType', 'work_detail', 'jumpTargetId', new.id));
end;
