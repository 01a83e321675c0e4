-- Finds files that official notices show.
create index official_notices on notifications (notice) where type = 6;
