/** What stands below the name of something that was attached to a message. */
import type { MessageAttachment } from '../../../main/team/records'
import { pad2, sizeLabel } from '../../ui/format'

export function attachmentMeta(attachment: MessageAttachment): string {
  switch (attachment.kind) {
    case 'artifact': {
      const { projectName, stageNumber, version, note } = attachment
      return joined(projectName, `Stage ${pad2(stageNumber)}`, version && `v${version}`, note)
    }
    case 'stage':
      return joined(attachment.projectName, attachment.note)
    case 'file':
      return sizeLabel(attachment.sizeBytes)
  }
}

const joined = (...facts: unknown[]) => facts.filter(Boolean).join(' · ')
