// Makes the environment in which Claude Code starts as it does in the user's terminal. When this application was itself started by
// a session of Claude Code, the variables of that session have to be left out.

import type { Env } from '../../core/platform'

const HOST_SESSION =
  /^(?:CLAUDECODE|CLAUDE_PID|CLAUDE_AGENT_SDK_.*|CLAUDE_CODE_(?:ENTRYPOINT|SESSION_ID|CHILD_SESSION|HOST_SESSION_ID|SESSION_ATTENDED|MESSAGING_.*|EXECPATH|SDK_.*|DESKTOP_APP_VERSION|OAUTH_SCOPES|ORGANIZATION_UUID|ACCOUNT_UUID|USER_EMAIL))$/

export const cleanEnv = (env: Env): Env =>
  Object.fromEntries(Object.entries(env).filter(([name]) => !HOST_SESSION.test(name)))
