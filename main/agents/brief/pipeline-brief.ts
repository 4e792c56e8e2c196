// Tells an agent that writes code how the pipeline will test and deploy it.

import type { Env } from '../../core/platform'
import { type BriefProject, gather } from './gather'
import { type BriefPurpose, renderBrief } from './render'

/** Null when the pipeline does nothing after the code, or when the brief couldn't be written: an agent can work without it. */
export async function pipelineBrief(
  project: BriefProject,
  folder: string,
  purpose: BriefPurpose,
  env: Env,
): Promise<string | null> {
  try {
    const facts = await gather(project, folder, env)
    return facts && renderBrief(facts, purpose)
  } catch (error) {
    console.error('[plovin] The brief on the pipeline couldn’t be written:', error)
    return null
  }
}

/** Puts the brief below the agent's `protocol`, which is its system prompt. */
export const withPipeline = (protocol: string, brief: string | null): string =>
  brief ? `${protocol}\n\n${brief}` : protocol
