-- Counting thousands of unread notifications takes long, so it is done once, and new ones are added as they come.
create table unread_counts (
  user_id integer primary key,
  counts text not null
);

create trigger notifications_count after insert on notifications when not new.is_read begin
  update unread_counts
    set counts = json_set(counts, '$.' || new.type, coalesce(counts ->> ('$.' || new.type), 0) + 1)
    where user_id = new.user_id
      and not exists (select 1 from blocks
        where blocker_id = new.user_id and blocked_id = new.actor_id
          or blocker_id = new.actor_id and blocked_id = new.user_id)
      and (new.work_id = 0 or exists (select 1 from works
        where id = new.work_id and (works.user_id = new.user_id or is_open = 1 and not exists (select 1 from blocks
          where blocker_id = new.user_id and blocked_id = works.user_id
            or blocker_id = works.user_id and blocked_id = new.user_id))));
end;

create trigger notifications_read_uncount after update of is_read on notifications begin
  delete from unread_counts where user_id = old.user_id;
end;

create trigger notifications_gone_uncount after delete on notifications when not old.is_read begin
  delete from unread_counts where user_id = old.user_id;
end;

create trigger blocks_insert_uncount after insert on blocks begin
  delete from unread_counts where user_id in (new.blocker_id, new.blocked_id);
end;

create trigger blocks_delete_uncount after delete on blocks begin
  delete from unread_counts where user_id in (old.blocker_id, old.blocked_id);
end;

create trigger works_uncount after update of visibility, audit_status on works begin
  delete from unread_counts where user_id in (select user_id from notifications where work_id = new.id);
end;
