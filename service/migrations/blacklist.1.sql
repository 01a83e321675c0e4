create table blocks (
  id integer primary key,
  blocker_id integer not null,
  blocked_id integer not null,
  unique (blocker_id, blocked_id)
);
create index blocks_of_blocker on blocks (blocker_id, id);
create index blocks_of_blocked on blocks (blocked_id, blocker_id);
