/** The line below an attachment's name: for a document its project, stage and version, for a stage its project, for a file its size. */
import type { MessageAttachment } from '../../../main/team/records'
import { pad2, sizeLabel } from '../../ui/format'

export function attachmentMeta(attachment: MessageAttachment): string {
  switch (attachment.kind) {
    case 'artifact': {
      const { projectName, stageNumber, version, note } = attachment
      return inOneLine(projectName, `Stage ${pad2(stageNumber)}`, version && `v${version}`, note)
    }
    case 'stage':
      return inOneLine(attachment.projectName, attachment.note)
    case 'file':
      return sizeLabel(attachment.sizeBytes)
  }
}

const inOneLine = (...facts: unknown[]) => facts.filter(Boolean).join(' · ')
