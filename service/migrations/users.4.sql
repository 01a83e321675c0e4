-- Ended accounts also lose their public id.
update users set zenva_id = '-' || id where status = 'DELETED';
