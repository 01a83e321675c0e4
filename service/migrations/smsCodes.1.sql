create table if not exists sms_codes (
  id integer primary key,
  mobile text not null,
  scene text not null,
  code text not null,
  sent_at integer not null,
  tries integer not null default 0,
  is_used integer not null default 0
);
create index if not exists sms_codes_of_number on sms_codes (mobile);
