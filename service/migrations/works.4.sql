alter table work_tags add column place integer not null default 0;
