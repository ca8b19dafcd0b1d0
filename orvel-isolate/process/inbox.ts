/** A message can cost the host a write to its store, and one read of the pipe brings thousands. */
const MESSAGES_PER_TURN = 32;

/** Handles one worker's messages in order, and so few at a time that the host gets on with its work. */
export class Inbox {
  #waiting: (() => void)[] = [];
  #handledCount = 0;
  #takenThisTurn = 0;

  add(handle: () => void): void {
    this.#waiting.push(handle);
    this.#handleSome();
  }

  clear(): void {
    this.#waiting = [];
    this.#handledCount = 0;
  }

  #handleSome(): void {
    while (this.#takenThisTurn < MESSAGES_PER_TURN && this.#waiting.length > 0) {
      if (this.#takenThisTurn++ === 0) setImmediate(() => this.#beginTurn());
      this.#take()();
    }
  }

  #beginTurn(): void {
    this.#takenThisTurn = 0;
    this.#handleSome();
  }

  /** Takes the first message that waits. `shift` would move every element of a long list each time. */
  #take(): () => void {
    const handle = this.#waiting[this.#handledCount++]!;
    if (this.#handledCount * 2 >= this.#waiting.length) {
      this.#waiting = this.#waiting.slice(this.#handledCount);
      this.#handledCount = 0;
    }
    return handle;
  }
}
