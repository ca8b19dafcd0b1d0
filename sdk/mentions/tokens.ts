export interface InlineMention {
  kind: string;
  name: string;
  id?: string;
}

/** Finds tokens such as `<@user:Ada_Lovelace:>`, capturing kind, name and id. */
export function mentionRegex(): RegExp {
  return /<[@$]([\w-]+):([\w-]+):([A-Za-z0-9]{25})?>/g;
}

export function getAllMentions(text: string): InlineMention[] {
  return Array.from(text.matchAll(mentionRegex()), ([, kind, name, id]) => ({
    kind: kind!,
    name: name!.replaceAll('_', ' '),
    id,
  }));
}
