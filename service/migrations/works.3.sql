alter table works add column source text not null default '';
