create table banners (
  id integer primary key,
  title text not null,
  cover text not null,
  target_url text not null default '',
  sort_order integer not null default 0,
  start_time text,
  end_time text
);

create table tutorials (
  id integer primary key,
  name text not null,
  min_version text not null default '',
  max_version text not null default '',
  cover text not null,
  video text not null
);
