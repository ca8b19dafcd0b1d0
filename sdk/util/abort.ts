const reactionsBySignal = new WeakMap<AbortSignal, Set<() => void>>();

/** Runs `react` when the signal aborts, and answers the function that cancels this. All share one listener. */
export function onAbort(signal: AbortSignal, react: () => void): () => void {
  if (signal.aborted) {
    react();
    return () => {};
  }
  const reactions = reactionsBySignal.get(signal) ?? listenTo(signal);
  const reaction = () => react(); // its own identity, should one function be given twice
  reactions.add(reaction);
  return () => reactions.delete(reaction);
}

/** The outcome of `work`, or the reason of the first signal that aborts before it. */
export function unlessAborted<Result>(
  work: Promise<Result>,
  ...signals: AbortSignal[]
): Promise<Result> {
  const cancels: (() => void)[] = [];
  return new Promise<Result>((resolve, reject) => {
    for (const signal of signals) cancels.push(onAbort(signal, () => reject(signal.reason)));
    work.then(resolve, reject);
  }).finally(() => {
    for (const cancel of cancels) cancel();
  });
}

function listenTo(signal: AbortSignal): Set<() => void> {
  const reactions = new Set<() => void>();
  reactionsBySignal.set(signal, reactions);
  signal.addEventListener('abort', () => {
    for (const reaction of reactions) reaction();
  });
  return reactions;
}
