create table recounts (user_id integer primary key);

create trigger notifications_read after update of is_read on notifications begin
  insert or ignore into recounts values (old.user_id);
end;

create trigger notifications_gone after delete on notifications when not old.is_read begin
  insert or ignore into recounts values (old.user_id);
end;

create trigger blocks_insert_recount after insert on blocks begin
  insert or ignore into recounts values (new.blocker_id), (new.blocked_id);
end;

create trigger blocks_delete_recount after delete on blocks begin
  insert or ignore into recounts values (old.blocker_id), (old.blocked_id);
end;
