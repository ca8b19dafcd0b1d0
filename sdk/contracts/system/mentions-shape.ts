import type { MentionTarget } from '../../mentions/links';

export interface MentionsContract {
  tools: {
    search(input: MentionSearchInput): Promise<{ results: MentionResult[] }>;
    /** One result for each reference, in their order. */
    resolve(input: MentionResolveInput): Promise<{ results: ResolvedMention[] }>;
  };
  observables: { changes: number; triggers: string[] };
}

export interface MentionSearchInput {
  text: string;
  trigger?: string;
  kinds?: string[];
  kindFilter?: string;
  groupId?: string;
  limit?: number;
}

export interface MentionResolveInput {
  refs: MentionRef[];
  groupId?: string;
  nearest?: boolean;
}

/** The kind "ref" stands for any kind. */
export type MentionRef = MentionTarget;

export interface MentionPlace {
  /** The record's own kind, also where the reference said "ref". */
  kind: string;
  id: string;
  title: string;
  kindLabel: string;
  iconClassName?: string;
  /** The store to open it in; the user's id for the personal one. People have none. */
  groupId?: string;
  groupName?: string;
  packageId?: string;
  packageName?: string;
  status?: string;
  done?: boolean;
  route: string;
}

export interface MentionResult extends MentionPlace {
  /** How many places hold this id. */
  places: number;
  /** The start of the record's text. */
  preview?: string;
}

export interface ResolvedMention extends MentionRef {
  places: MentionPlace[];
}
