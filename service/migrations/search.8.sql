-- Finds an author's other works with a role in the same week or month at once, however many there are.
drop view role_periods;
drop index work_roles_by_person;
alter table work_roles add column week text as (strftime('%G-W%V', at / 1000, 'unixepoch', '+8 hours'));
alter table work_roles add column month text as (strftime('%Y-%m', at / 1000, 'unixepoch', '+8 hours'));
create index work_roles_by_week on work_roles (role_id, author_id, week) where counts;
create index work_roles_by_month on work_roles (role_id, author_id, month) where counts;

create view role_periods (work_role_id, role_id, author_id, period) as
  select id, role_id, author_id, week from work_roles where counts
  union all select id, role_id, author_id, month from work_roles where counts
  union all select id, role_id, author_id, cast('total' as text) from work_roles where counts;
