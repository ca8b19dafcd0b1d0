interface MarkdownNode {
  children?: MarkdownNode[];
}

const DEPTH_MAX = 100;

/** A markdown plugin that refuses a text nested too deeply, at which React overflows the stack for good. */
export function limitNesting() {
  return (root: MarkdownNode): void => {
    let level = [root];
    for (let depth = 0; level.length > 0; depth++) {
      if (depth > DEPTH_MAX) throw new Error(`The text nests more than ${DEPTH_MAX} levels deep`);
      level = level.flatMap(({ children = [] }) => children);
    }
  };
}
