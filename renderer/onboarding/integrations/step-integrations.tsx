/** The welcome's step "integrations". */

import { WizardFooter, WizardStep } from '../frame/parts'
import { STEP_META } from '../frame/steps'

export interface StepIntegrationsProps {
  templateId: string | null
  onRepository: () => void
  onNext: () => void
  onBack: () => void
  onSkip: () => void
}

export const StepIntegrations = ({ onNext, onBack, onSkip }: StepIntegrationsProps) => (
  <WizardStep
    title={STEP_META.integrations.title}
    subtitle={STEP_META.integrations.description}
    footer={<WizardFooter onBack={onBack} onSkip={onSkip} primary={{ label: 'Continue', onClick: onNext }} />}
  >
    {null}
  </WizardStep>
)
