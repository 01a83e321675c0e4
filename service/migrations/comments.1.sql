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

create table comment_likes (
  id integer primary key autoincrement,
  user_id integer not null,
  comment_id integer not null,
  unique (comment_id, user_id)
);
create index comment_likes_of_user on comment_likes (user_id, id);

create trigger comment_likes_insert_like_count after insert on comment_likes begin
  update comments set like_count = like_count + 1 where id = new.comment_id;
end;

create trigger comment_likes_delete_like_count after delete on comment_likes begin
  update comments set like_count = like_count - 1 where id = old.comment_id;
end;

create trigger comment_likes_end_with_comments after delete on comments begin
  delete from comment_likes where comment_id = old.id;
end;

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
end;
