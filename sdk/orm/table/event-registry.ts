/*
 * Creates an emitter the first time its name is asked for and hands back that same object
 * afterwards, so all who ask share its listeners.
 */
import { Emitter } from '../../events/events';

/** The emitters of one data context, whose id ends the name of each. */
export class EventRegistry {
  readonly dataContextId: string;
  readonly #namePrefix: string;
  readonly #emittersByName = new Map<string, Emitter<unknown>>();

  constructor(dataContextId: string, namePrefix = '') {
    this.dataContextId = dataContextId;
    this.#namePrefix = namePrefix;
  }

  getEmitter<Data = unknown>(name: string): Emitter<Data>;
  getEmitter(name: string): Emitter<unknown> {
    let emitter = this.#emittersByName.get(name);
    if (!emitter) {
      emitter = new Emitter(`${this.#namePrefix}${name}_${this.dataContextId}`);
      this.#emittersByName.set(name, emitter);
    }
    return emitter;
  }

  getEmitterCount(): number {
    return this.#emittersByName.size;
  }

  clear(): void {
    // Emitters already handed out keep their listeners; the next request for a name makes a new,
    // separate one.
    this.#emittersByName.clear();
  }
}
