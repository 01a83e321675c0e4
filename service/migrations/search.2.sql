-- Index everything again after a change of searchTokens.
update works set title = title;
update users set bio = bio;
update roles set name = name;
update tags set name = name;
