-- Unread notifications are counted from the index alone.
drop index unread_notifications;
create index unread_notifications on notifications (user_id, type, work_id, actor_id) where not is_read;
