import * as v from 'valibot';
import { device } from '../../core/host/device.ts';
import { ClientInstanceIdService } from '../../core/instanceId.ts';
import { asJsonMap } from '../../core/json.ts';
import { AppLogger } from '../../core/log.ts';
import { preferences } from '../../core/storage.ts';
import { BaseRepository, type ApiResult } from '../../data/repository.ts';
import { requiredInteger } from '../../data/schema.ts';
import { currentPushEnvironment } from './pushEnvironment.ts';

const registeredSchema = v.object({ deviceId: requiredInteger, enabled: v.nullish(v.boolean(), true) });

/** The service's record of this installation. */
type RegisteredDevice = Readonly<v.InferOutput<typeof registeredSchema>>;

export const isUsable = (result: ApiResult<RegisteredDevice>): boolean =>
  result.success && result.data.enabled && result.data.deviceId > 0;

/** Whether the system shows notifications, and the SDK's id of the device. */
interface Capability {
  readonly permissionStatus: 'unknown' | 'authorized' | 'denied';
  readonly providerDeviceId: string;
}

class PushDeviceCalls extends BaseRepository {
  async register(appDeviceId: string, capability: Capability) {
    const { version } = await device.call('getPackageInfo');
    return this.post('/api/v1/push/devices', (data) => v.parse(registeredSchema, data), {
      appDeviceId,
      provider: 'aliyun',
      clientPlatform: 'android',
      environment: currentPushEnvironment(),
      appVersion: version,
      osVersion: navigator.userAgent.slice(0, 200),
      lastActiveAt: new Date().toISOString(),
      ...capability,
    });
  }

  unregister(appDeviceId: string) {
    const parse = (data: unknown) => asJsonMap(data)?.success === true;
    return this.post('/api/v1/push/devices/unregister', parse, { appDeviceId });
  }
}

const repository = new PushDeviceCalls();

/** Registers this installation with the service for the current account. Skips requests that would change nothing. */
class PushDeviceRegistrationCoordinator {
  #registration:
    | { readonly userId: number; readonly sentCapability: string; readonly device: RegisteredDevice }
    | undefined;
  #last: Promise<unknown> = Promise.resolve();

  /** Registers the device if necessary, whether or not it can show notifications. */
  ensureBaseRegistration(userId: number): Promise<ApiResult<RegisteredDevice>> {
    return this.#enqueue(async () => {
      if (this.#registration?.userId === userId) return { success: true, data: this.#registration.device };
      const id = await ClientInstanceIdService.getId();
      return this.#register(userId, id, readCapability(id));
    });
  }

  /** Tells the service whether and how the SDK can reach the device. */
  syncRemoteCapability(userId: number, capability: Capability): Promise<ApiResult<RegisteredDevice>> {
    return this.#enqueue(async () => {
      const isKnown =
        this.#registration?.userId === userId &&
        this.#registration.sentCapability === JSON.stringify(capability);
      if (isKnown) return { success: true, data: this.#registration!.device };
      const id = await ClientInstanceIdService.getId();
      const result = await this.#register(userId, id, capability);
      if (isUsable(result)) preferences.set(capabilityKey(id), JSON.stringify(capability));
      return result;
    });
  }

  /** Called when the service no longer knows the device. */
  invalidateRegistration(): void {
    this.#registration = undefined;
  }

  /** Called before a sign-out. */
  unregisterCurrentDevice(): Promise<void> {
    return this.#enqueue(async () => {
      this.#registration = undefined;
      const result = await repository.unregister(await ClientInstanceIdService.getId());
      if (result.success && result.data) return;
      const reason = result.success ? '服务端未确认注销' : result.message;
      AppLogger.warning(`[推送设备登记][unregisterCurrentDevice] 设备注销失败，继续退出登录: ${reason}`);
    });
  }

  async #register(userId: number, id: string, capability: Capability): Promise<ApiResult<RegisteredDevice>> {
    const result = await repository.register(id, capability);
    if (result.success && isUsable(result)) {
      this.#registration = { userId, sentCapability: JSON.stringify(capability), device: result.data };
    }
    return result;
  }

  /** Runs actions one after the other, even if one fails. */
  #enqueue<T>(action: () => Promise<T>): Promise<T> {
    const done = this.#last.then(action, action);
    this.#last = done;
    return done;
  }
}

export const pushDeviceRegistration = new PushDeviceRegistrationCoordinator();

const capabilityKey = (appDeviceId: string) =>
  `push_remote_capability_v1:${currentPushEnvironment()}:${appDeviceId}`;

const capabilitySchema = v.object({
  permissionStatus: v.picklist(['unknown', 'authorized', 'denied']),
  providerDeviceId: v.optional(v.string(), ''),
});

/** The capability that the service was last told, possibly before a restart. */
function readCapability(appDeviceId: string): Capability {
  const text = preferences.getString(capabilityKey(appDeviceId));
  try {
    if (text !== '') return v.parse(capabilitySchema, JSON.parse(text));
  } catch (error) {
    AppLogger.warning(`[远程推送能力缓存][readCapability] 忽略无效能力快照: ${String(error)}`);
  }
  return { permissionStatus: 'unknown', providerDeviceId: '' };
}
