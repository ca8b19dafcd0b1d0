import type { MessageBox } from '../types';
import type { PageWorld } from './locked-page';

export const DISMISSED = 0;

interface OpenBox {
  box: MessageBox;
  settle(button: number): void;
  isDrawn: boolean;
}

/** A window's message boxes. One that comes while the page is loading waits for it. */
export class WindowBoxes {
  readonly #boxesById = new Map<number, OpenBox>();
  #world?: PageWorld;
  #lastId = 0;

  show(box: MessageBox): Promise<number> {
    return new Promise((settle) => {
      this.#boxesById.set(++this.#lastId, { box, settle, isDrawn: false });
      if (this.#world) this.drawIn(this.#world);
    });
  }

  drawIn(world: PageWorld): void {
    this.#world = world;
    for (const [boxId, open] of this.#boxesById) {
      if (!open.isDrawn) world.post({ type: 'box', boxId, box: open.box });
      open.isDrawn = true;
    }
  }

  answer(boxId: number, button: number): void {
    this.#boxesById.get(boxId)?.settle(button);
    this.#boxesById.delete(boxId);
  }

  /** Dismisses the boxes that were drawn in a document that has gone. */
  dismissDrawn(): void {
    this.#world = undefined;
    for (const [boxId, { isDrawn }] of this.#boxesById) if (isDrawn) this.answer(boxId, DISMISSED);
  }

  dismissAll(): void {
    for (const boxId of this.#boxesById.keys()) this.answer(boxId, DISMISSED);
  }
}
