/** The welcome's step "template". */
import type { MeRecord } from '../../../main/session/account-records'
import type { Role } from '../../../services/accounts/tables'
import { WizardFooter, WizardStep } from '../frame/parts'
import { STEP_META } from '../frame/steps'

export interface StepTemplateProps {
  templateId: string | null
  permissions: MeRecord['permissions'] | null
  role: Role | null
  onNext: (templateId: string) => void
  onBack: () => void
  onSkip: () => void
}

export const StepTemplate = ({ onBack, onSkip }: StepTemplateProps) => (
  <WizardStep
    title={STEP_META.template.title}
    subtitle={STEP_META.template.description}
    footer={<WizardFooter onBack={onBack} onSkip={onSkip} primary={{ label: 'Continue', onClick: onSkip }} />}
  >
    {null}
  </WizardStep>
)
