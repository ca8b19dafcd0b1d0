import { Emitter } from '../../events/events';
import { Listeners } from '../../util/listeners';

/** A layer's events, heard directly: a subscription by name would keep every replaced table in memory. */
export class LayerEmitter<Data> extends Emitter<Data> {
  readonly #followers = new Listeners<[Data]>('Error passing on a change of a table:');

  follow(follower: (data: Data) => void): void {
    this.#followers.add(follower);
  }

  override emit(data: Data): Promise<boolean> {
    this.#followers.notify(data);
    return super.emit(data);
  }
}
