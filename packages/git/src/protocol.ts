// What the package and the command `git-remote-orvel` agree on.

export const gitContractId = '00mybu08iqew2k9bb64x9boii';

// Names and commits end up in the lines of Git's protocol, where a line break begins another command.
export const REF_NAME = /^refs\/[^\s~^:?*[\\\p{Cc}]+$/u;
export const COMMIT = /^[0-9a-f]{40}$/;
