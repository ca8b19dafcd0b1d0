import { UPDATES_ENABLED_LINE } from '../base/write-files';

export const CLI_FILENAME = 'orvel-cli.cjs';

export const CLI_README_MD = `${UPDATES_ENABLED_LINE}

# Orvel CLI

This folder is managed by the Orvel desktop application. Do not edit or delete its files by hand.

## Contents

- \`${CLI_FILENAME}\`: the tool's script, synced from the running application at every start
- \`cli-auth.json\`: the token for the tool's connection to the application, generated on first use

## Usage

The \`orvel\` command connects to the running application over a WebSocket.

\`\`\`sh
orvel --help                            # all commands
orvel logs -f                           # follow the log
orvel logs -e                           # errors only
orvel ui reload                         # reload the window
orvel ui inspect                        # the window's text and elements
orvel ui screenshot                     # save an image of the window and print its path
orvel db query "SELECT name FROM Users" # run one read-only statement
orvel db tables                         # list the tables
orvel tools list                        # list the tools
orvel app status                        # version and update state
\`\`\`

The wrapper \`~/.local/bin/orvel\` calls into this folder. Restarting the desktop application
reinstalls it.
`;
