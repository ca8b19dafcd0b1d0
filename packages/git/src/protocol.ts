// What the package and the command `git-remote-orvel` agree on.

export const gitContractId = '00my4myqftcphmga2phi61u18';

// Names and commits end up in the lines of Git's protocol, where a line break begins another command.
export const REF_NAME = /^refs\/[^\s~^:?*[\\\p{Cc}]+$/u;
export const COMMIT = /^[0-9a-f]{40}$/;
