alter table sms_codes add column device_id text not null default '';
drop index sms_codes_of_number;
create index sms_codes_of_device on sms_codes (device_id, mobile);
