import { registerFeature } from '../core/registry.ts';
import { homeFeedback } from './home-feedback.tsx';
import './home.css';

registerFeature('homeFeedback', homeFeedback);
