import { ClientInstanceIdService, secureStorage, SpUtil } from './core/storage.ts';

// Every request needs the id, and signed-in users see nothing until their session is read.
if (SpUtil.getBool('has_agreed_privacy')) {
  if (!SpUtil.getBool('is_signed_out')) secureStorage.readAhead();
  ClientInstanceIdService.getId().catch(() => undefined);
}
