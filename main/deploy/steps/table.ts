// What the steps of a deployment are called, and the tool that each of them uses.

import type { DeployStepKey } from '../records'

export const STEP_META: Record<DeployStepKey, { label: string; toolId: string; tool: string }> = {
  build_image: { label: 'Build image', toolId: 'docker', tool: 'Docker' },
  push: { label: 'Transfer image to test host', toolId: 'docker', tool: 'Docker' },
  start_container: { label: 'Start container on test host', toolId: 'docker', tool: 'Docker' },
  configure_proxy: {
    label: 'Configure proxy host',
    toolId: 'nginx_proxy_manager',
    tool: 'Nginx Proxy Manager',
  },
  create_dns: { label: 'Create DNS record', toolId: 'cloudflare', tool: 'Cloudflare' },
  smoke_test: { label: 'Smoke test', toolId: 'playwright', tool: 'Playwright' },
  vercel_project: { label: 'Prepare Vercel project', toolId: 'vercel', tool: 'Vercel' },
  vercel_deploy: { label: 'Build on Vercel', toolId: 'vercel', tool: 'Vercel' },
  vercel_domain: { label: 'Assign test address', toolId: 'vercel', tool: 'Vercel' },
  github_actions_workflow: { label: 'Select workflow', toolId: 'github_actions', tool: 'GitHub Actions' },
  github_actions_run: { label: 'Run workflow', toolId: 'github_actions', tool: 'GitHub Actions' },
}

/** Steps whose failures come from the product's code, as a rule, and not from a tool. */
export const CODE_STEPS: ReadonlySet<DeployStepKey> = new Set([
  'build_image',
  'smoke_test',
  'vercel_deploy',
  'github_actions_run',
])
