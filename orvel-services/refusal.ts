/** A failure that is the caller's to know. Any other is logged, and answered without its text. */
export class Refusal extends Error {}
