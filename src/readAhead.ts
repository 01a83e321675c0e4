import { ClientInstanceIdService, secureStorage, SpUtil } from './core/storage.ts';

// Every request needs the id, and whoever is signed in sees nothing before their session is read.
if (SpUtil.getBool('has_agreed_privacy')) {
  if (!SpUtil.getBool('is_signed_out')) secureStorage.readAhead();
  ClientInstanceIdService.getId().catch(() => undefined);
}
