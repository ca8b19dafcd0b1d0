/** A mistake of the package's author. Its message says where and why; its stack is of no use. */
export class PackageFault extends Error {
  constructor(place: string, reason: string) {
    super(`${place}: ${reason}`);
  }
}
