create table if not exists releases (
  id integer primary key,
  version text not null,
  min_version text not null default '',
  notes text not null default '',
  url text not null default ''
);
