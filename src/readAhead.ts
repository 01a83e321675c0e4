import { ClientInstanceIdService } from './core/instanceId.ts';
import { preferences, secureStorage } from './core/storage.ts';

// Every request needs the id, and signed-in users see nothing until their session is read.
if (preferences.getBool('has_agreed_privacy')) {
  if (!preferences.getBool('is_signed_out')) secureStorage.readAhead();
  ClientInstanceIdService.getId().catch(() => undefined);
}
