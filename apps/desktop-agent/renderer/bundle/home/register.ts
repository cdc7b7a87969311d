import { registerFeature } from '../core/registry.ts';
import { homeFeedback } from './home-feedback.tsx';

registerFeature('homeFeedback', homeFeedback);
