// The Slack app that each workspace creates for itself, with a bot. Slack's own MCP server can't be used, since it only admits
// published apps.

const REQUIRED_SCOPES = ['chat:write', 'channels:read']

/** The permission to post to public channels that the bot wasn't invited to. */
export const POSTS_ANYWHERE = 'chat:write.public'

const MANIFEST = {
  display_information: {
    name: 'Plovin',
    description: 'Approval requests and run updates from Plovin Arbenza.',
    background_color: '#111827',
  },
  features: { bot_user: { display_name: 'Plovin', always_online: false } },
  oauth_config: { scopes: { bot: [...REQUIRED_SCOPES, POSTS_ANYWHERE, 'groups:read'] } },
  settings: { org_deploy_enabled: false, socket_mode_enabled: false, token_rotation_enabled: false },
}

const CREATION_PAGE = new URL('https://api.slack.com/apps?new_app=1')
CREATION_PAGE.searchParams.set('manifest_json', JSON.stringify(MANIFEST))

export const slackApp = { manifest: JSON.stringify(MANIFEST, null, 2), createAppUrl: CREATION_PAGE.href }

export const lackingScopes = (granted: readonly string[]): string[] =>
  REQUIRED_SCOPES.filter(scope => !granted.includes(scope))
