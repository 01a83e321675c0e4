import { Container, StateError, type AsyncValue, type Build, type Provider, type Ref } from './container.ts';

/*
 * What the app's state is written with; `container.ts` has how it works. A provider names a value and says how it is
 * built; the container builds it when it is first asked for and keeps it for the app's life, or until nobody watches it
 * any more. The members of a family do the latter, unless they say otherwise.
 *
 *   export const counterProvider = controllerProvider('counterProvider', () => new CounterController());
 *   class CounterController extends Controller<number> {
 *     override build() { return 0; }
 *     increment() { this.state += 1; }
 *   }
 *
 *   container.controller(counterProvider).increment();
 *   container.listen(counterProvider, (next, previous) => …);
 */

type Options = { readonly lifetime?: 'app' | 'watched' };

/** Owner of one readonly state: screens read the state and call the controller's methods, only it writes. */
export abstract class Controller<T> {
  #build: Build | undefined;

  /** Makes the first state. Each build has a controller of its own, whose fields begin anew. */
  abstract build(): T;

  /** The build that this controller was made for. */
  protected get ref(): Ref {
    return this.#build!;
  }

  get state(): T {
    return this.#build!.node.value as T;
  }

  protected set state(next: T) {
    this.#build!.set(next);
  }

  /** Called by the container, before `build`. */
  attach(build: Build): void {
    this.#build = build;
  }
}

/** A controller whose first state has to be fetched. */
export abstract class AsyncController<T> extends Controller<AsyncValue<T>> {
  #renewal: Promise<boolean> | undefined;

  protected abstract load(): Promise<T>;

  /** Whether a load that has failed like this means that there is nothing any more. */
  protected isGone(_error: unknown): boolean {
    return false;
  }

  override build(): AsyncValue<T> {
    const { ref } = this;
    const last = ref.previous as AsyncValue<T> | undefined;
    // Started a moment later, so that `load` finds the state in its place.
    void Promise.resolve()
      .then(() =>
        ref.isCurrent ? this.load() : Promise.reject(new StateError('Dropped before it was loaded')),
      )
      .then(
        (value) => ref.isCurrent && this.setValue(value),
        (error: unknown) => {
          if (!ref.isCurrent) return;
          this.state = { value: this.state.value, error, isLoading: false };
          (ref as Build).fail(error);
        },
      );
    return { value: last?.value, error: undefined, isLoading: true };
  }

  /** Loads anew while the last value shows, and keeps that where it fails. Answers whether what shows is up to date. */
  renew(): Promise<boolean> {
    this.#renewal ??= this.#reload().finally(() => (this.#renewal = undefined));
    return this.#renewal;
  }

  async #reload(): Promise<boolean> {
    const { ref } = this;
    try {
      const value = await this.load();
      if (ref.isCurrent) this.setValue(value);
      return true;
    } catch (error) {
      const isGone = this.isGone(error);
      const value = isGone ? undefined : this.state.value;
      if (ref.isCurrent && value === undefined) this.state = { value, error, isLoading: false };
      return isGone;
    }
  }

  protected setValue(value: T): void {
    this.state = { value, error: undefined, isLoading: false };
  }
}

export function controllerProvider<T, C extends Controller<T>>(
  name: string,
  make: () => C & Controller<T>,
  options: Options = {},
): Provider<T, C> {
  return {
    name,
    lifetime: options.lifetime,
    create(ref) {
      const controller = make();
      controller.attach(ref as Build);
      return { value: controller.build(), controller };
    },
  };
}

/** A value made from others, or an object that many share. */
export function valueProvider<T>(
  name: string,
  make: (ref: Ref) => T,
  options: Options = {},
): Provider<T, undefined> {
  return {
    name,
    lifetime: options.lifetime,
    create: (ref) => ({ value: make(ref), controller: undefined }),
  };
}

/** A value that is fetched once, and again when it is invalidated. */
export function asyncProvider<T>(
  name: string,
  load: (ref: Ref) => Promise<T>,
  options: Options = {},
): Provider<AsyncValue<T>, AsyncController<T>> {
  class Loader extends AsyncController<T> {
    protected override load(): Promise<T> {
      return load(this.ref);
    }
  }
  return controllerProvider(name, () => new Loader(), options);
}

/**
 * One provider for each key, for example a controller for each work, or for each pair of keys. Nothing is kept of those
 * that nobody uses.
 */
export function family<Keys extends readonly (string | number)[], P extends Provider<unknown>>(
  make: (...keys: Keys) => P,
): (...keys: Keys) => P {
  const members = new Map<string, WeakRef<P>>();
  const unused = new FinalizationRegistry<string>((key) => {
    if (!members.get(key)?.deref()) members.delete(key);
  });
  const member = (...keys: Keys): P => {
    const key = JSON.stringify(keys);
    const known = members.get(key)?.deref();
    if (known) return known;
    const provider = make(...keys);
    provider.family = member;
    provider.lifetime ??= 'watched';
    members.set(key, new WeakRef(provider));
    unused.register(provider, key);
    return provider;
  };
  return member;
}

/** The app's one container. */
export const container = new Container();
