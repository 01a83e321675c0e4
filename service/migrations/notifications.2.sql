create trigger role_likes_notify after insert on role_likes begin
  insert into notifications (user_id, actor_id, type, target_type, target_id, work_id, comment_id)
    select user_id, new.user_id, 1, 5, id, 0, 0 from roles where id = new.role_id and user_id <> new.user_id;
end;

create trigger role_likes_unnotify after delete on role_likes begin
  delete from notifications
    where type = 1 and target_type = 5 and target_id = old.role_id and actor_id = old.user_id;
end;
