-- Roles count public works only.
drop trigger work_roles_insert_creation_count;
drop trigger work_roles_delete_creation_count;
drop trigger work_roles_heat;
drop trigger work_roles_cool;
alter table work_roles add column counts integer not null default 0;
update work_roles set counts = 1;

create trigger work_roles_begin after insert on work_roles begin
  update work_roles set counts = (select is_open from works where id = new.work_id) where id = new.id;
end;

create trigger works_show_roles after update of visibility, audit_status on works
  when new.is_open <> old.is_open
begin
  update work_roles set counts = new.is_open where work_id = new.id;
end;

create trigger work_roles_count after update of counts on work_roles when new.counts > old.counts begin
  update roles set creation_count = creation_count + 1 where id = new.role_id;
  insert into role_heat (period, role_id, heat)
    select period, new.role_id, 3
    from (select strftime('%G-W%V', new.at / 1000, 'unixepoch', '+8 hours') as period
        union all select strftime('%Y-%m', new.at / 1000, 'unixepoch', '+8 hours') as period
        union all select 'total' as period)
    where true
    on conflict do update set heat = heat + excluded.heat;
end;

create trigger work_roles_hide after update of counts on work_roles when new.counts < old.counts begin
  update roles set creation_count = creation_count - 1 where id = old.role_id;
  update role_heat set heat = heat - 3
    where role_id = old.role_id
      and period in (select strftime('%G-W%V', old.at / 1000, 'unixepoch', '+8 hours') as period
        union all select strftime('%Y-%m', old.at / 1000, 'unixepoch', '+8 hours') as period
        union all select 'total' as period);
end;

create trigger work_roles_end after delete on work_roles when old.counts begin
  update roles set creation_count = creation_count - 1 where id = old.role_id;
  update role_heat set heat = heat - 3
    where role_id = old.role_id
      and period in (select strftime('%G-W%V', old.at / 1000, 'unixepoch', '+8 hours') as period
        union all select strftime('%Y-%m', old.at / 1000, 'unixepoch', '+8 hours') as period
        union all select 'total' as period);
end;

update work_roles set counts = (select is_open from works where id = work_id);
