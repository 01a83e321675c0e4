alter table users add column following_count integer not null default 0;
alter table users add column follower_count integer not null default 0;

create table follows (
  id integer primary key,
  follower_id integer not null,
  followed_id integer not null,
  created_at text not null,
  unique (follower_id, followed_id)
);
create index follows_by_followed on follows (followed_id, id);
create index follows_by_follower on follows (follower_id, id);

create trigger follows_insert_following_count after insert on follows begin
  update users set following_count = following_count + 1 where id = new.follower_id;
end;

create trigger follows_delete_following_count after delete on follows begin
  update users set following_count = following_count - 1 where id = old.follower_id;
end;

create trigger follows_insert_follower_count after insert on follows begin
  update users set follower_count = follower_count + 1 where id = new.followed_id;
end;

create trigger follows_delete_follower_count after delete on follows begin
  update users set follower_count = follower_count - 1 where id = old.followed_id;
end;
