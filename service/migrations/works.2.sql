-- Role ids are numbers, and a role gains heat when a work shows it.
drop table work_roles;

create table work_roles (
  id integer primary key,
  work_id integer not null,
  role_id integer not null,
  at integer not null,
  unique (work_id, role_id)
);
create index work_roles_of_role on work_roles (role_id, work_id);
