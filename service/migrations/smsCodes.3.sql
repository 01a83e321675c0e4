alter table sms_codes add column needs_second integer not null default 0;
