create index role_heat_of_role on role_heat (role_id);
