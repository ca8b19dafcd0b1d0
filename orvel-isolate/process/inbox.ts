/** A message can cost the host a write to its store, and one read of the pipe brings thousands. */
const MESSAGES_PER_TURN = 32;

/** Handles one worker's messages in order, and so few at a time that the host gets on with its work. */
export class Inbox {
  #waiting: (() => void)[] = [];
  #takenThisTurn = 0;

  add(handle: () => void): void {
    this.#waiting.push(handle);
    this.#handleSome();
  }

  clear(): void {
    this.#waiting = [];
  }

  #handleSome(): void {
    for (const handle of this.#waiting.splice(0, MESSAGES_PER_TURN - this.#takenThisTurn)) {
      if (this.#takenThisTurn++ === 0) setImmediate(() => this.#beginTurn());
      handle();
    }
  }

  #beginTurn(): void {
    this.#takenThisTurn = 0;
    this.#handleSome();
  }
}
