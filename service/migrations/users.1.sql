create table if not exists users (
  id integer primary key,
  nickname text not null,
  avatar text not null default '',
  background text not null default '',
  bio text not null default '',
  gender text not null default '',
  birthday text not null default '',
  zenva_id text not null unique,
  has_chosen_zenva_id integer not null default 0,
  status text not null default 'active',
  ban_reason text,
  banned_until text,
  created_at text not null,
  last_login_at text not null
);
