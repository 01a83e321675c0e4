import { ClientInstanceIdService, SpUtil } from './core/storage.ts';

// Every request needs this id, and whoever is signed in waits for the same database before they see anything.
if (SpUtil.getBool('has_agreed_privacy')) ClientInstanceIdService.getId().catch(() => undefined);
