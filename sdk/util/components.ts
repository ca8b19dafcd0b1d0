/**
 * Numbers the nodes of a graph. Those which lead to each other have one number, and all others a higher one than those
 * that lead to them.
 */
export function numberComponents<Node>(
  nodes: Iterable<Node>,
  nextOf: (node: Node) => Iterable<Node>,
  previousOf: (node: Node) => Iterable<Node>,
): ReadonlyMap<Node, number> {
  const seen = new Set<Node>();
  const finished = [...nodes].flatMap((node) => walkFrom(node, nextOf, seen));
  const numbers = new Map<Node, number>();
  const left = new Set<Node>();
  for (const node of finished.reverse()) {
    const number = numbers.size;
    for (const member of walkFrom(node, previousOf, left)) numbers.set(member, number);
  }
  return numbers;
}

/** All nodes that have yet to be seen, each after those to which it leads. */
function walkFrom<Node>(
  start: Node,
  nextOf: (node: Node) => Iterable<Node>,
  seen: Set<Node>,
): Node[] {
  if (seen.has(start)) return [];
  seen.add(start);
  const finished: Node[] = [];
  const path = [{ node: start, following: nextOf(start)[Symbol.iterator]() }];
  for (let step = path.at(-1); step; step = path.at(-1)) {
    const { value: node, done } = step.following.next();
    if (done) {
      finished.push(step.node);
      path.pop();
    } else if (!seen.has(node)) {
      seen.add(node);
      path.push({ node, following: nextOf(node)[Symbol.iterator]() });
    }
  }
  return finished;
}
