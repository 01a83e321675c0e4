create table push_devices (
  id integer primary key autoincrement,
  user_id integer not null,
  app_device_id text not null,
  details text not null,
  unique (user_id, app_device_id)
);
