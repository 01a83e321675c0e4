-- Deleting works, comments and follows must not scan all notifications.
drop index notifications_of_work;
drop index notifications_of_comment;
create index notifications_of_work on notifications (work_id);
create index notifications_of_comment on notifications (comment_id);
drop trigger follows_unnotify;

create trigger follows_unnotify after delete on follows begin
  delete from notifications
    where actor_id = old.follower_id and type = 5 and target_id = old.follower_id and user_id = old.followed_id;
end;
