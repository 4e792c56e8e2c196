// The environment in which Claude Code starts as for the user in their terminal, also when this application was itself
// started by one of its sessions.

import type { Env } from '../../core/platform'

const HOST_SESSION =
  /^(?:CLAUDECODE|CLAUDE_PID|CLAUDE_AGENT_SDK_.*|CLAUDE_CODE_(?:ENTRYPOINT|SESSION_ID|CHILD_SESSION|HOST_SESSION_ID|SESSION_ATTENDED|MESSAGING_.*|EXECPATH|SDK_.*|DESKTOP_APP_VERSION|OAUTH_SCOPES|ORGANIZATION_UUID|ACCOUNT_UUID|USER_EMAIL))$/

export const cleanEnv = (env: Env): Env =>
  Object.fromEntries(Object.entries(env).filter(([name]) => !HOST_SESSION.test(name)))
