/** A tool’s drawer with its panel, for the tests of panels. Nothing can be saved or connected until the test says so. */
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import type { ConnectorStatus } from '../../../common/connections'
import type { Result } from '../../../main/core/result'
import type { IntegrationRecord } from '../../../main/integrations/records'
import { ok, openProjectScreen, refused } from '../../for-tests/project-screen'
import { App } from '../../ui/app/app'
import { catalogTool } from '../catalog'
import { recordOf } from '../for-tests'

interface Standing {
  status: Result<ConnectorStatus>
  /** What the workspace knows of the tool; null: nothing. */
  known?: Partial<IntegrationRecord> | null
  /** Why a form is refused. */
  refusal?: string
  /** To what only this panel asks. */
  answers?: Parameters<typeof openProjectScreen>[1]
}

export async function openTool(
  toolId: string,
  { status, known = null, refusal = 'Not asked.', answers }: Standing,
) {
  await openProjectScreen(`/integrations?tool=${toolId}`, {
    'integrations:list': () => ok(known ? [recordOf(toolId, known)] : []),
    'integrations:list-checks': () => ok([]),
    'pipeline:integrations-summary': () => ok({ connected: 1, mostUrgent: null }),
    'integrations:mcp-status': () => status,
    'integrations:mcp-configure': () => refused(refusal),
    'integrations:test-connection': () => refused('Not asked.'),
    ...answers,
  })
  await render(<App />)
}

export const drawerOf = (toolId: string) =>
  page.getByRole('region', { name: catalogTool(toolId)!.name, exact: true }).first()
