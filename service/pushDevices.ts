import * as v from 'valibot';
import { bodyOf, integer, ok } from './reply.ts';
import type { Family } from './service.ts';

const name = v.pipe(v.string(), v.maxLength(200));
const device = v.object({
  appDeviceId: name,
  provider: name,
  providerDeviceId: v.optional(name, ''),
  clientPlatform: name,
  environment: name,
  permissionStatus: v.optional(name, 'unknown'),
  appVersion: v.optional(name, ''),
  osVersion: v.optional(name, ''),
});
const receipt = v.object({
  notificationId: v.string(),
  deliveryId: integer,
  event: v.picklist(['clientReceived', 'displayed', 'clicked']),
});

/** Registers devices for push messages. */
export const pushDevices: Family = ({ store, users }, { members }) => {
  store.migrate('push devices');
  users.onEnd((userId) => store.run('delete from push_devices where user_id = ?', userId));

  members
    .post('/push/devices', async (context) => {
      const { appDeviceId, ...details } = await bodyOf(context, device);
      // The person who used this device before may have signed out offline.
      store.run(
        "delete from push_devices where details ->> 'providerDeviceId' = ? and user_id <> ?",
        details.providerDeviceId || null,
        context.var.userId,
      );
      const { id } = store.get<{ readonly id: number }>(
        `insert into push_devices (user_id, app_device_id, details) values (?, ?, ?)
         on conflict do update set details = excluded.details returning id`,
        context.var.userId,
        appDeviceId,
        JSON.stringify(details),
      )!;
      return ok(context, { deviceId: id, enabled: true });
    })
    .post('/push/devices/unregister', async (context) => {
      const { appDeviceId } = await bodyOf(context, v.object({ appDeviceId: name }));
      store.run(
        'delete from push_devices where user_id = ? and app_device_id = ?',
        context.var.userId,
        appDeviceId,
      );
      return ok(context, { success: true });
    })
    // Receipts aren't stored: nothing is sent twice, and missed messages are in the message list.
    .post('/push/deliveries/receipt', async (context) => {
      await bodyOf(context, receipt);
      return ok(context, { accepted: true });
    });
};
