-- The ids of requests whose works and comments were deleted: repeating them creates nothing.
create table deleted_requests (
  user_id integer not null,
  request_id text not null,
  primary key (user_id, request_id)
) without rowid;
