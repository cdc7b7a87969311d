import { publish } from '../publish.ts';
import { prefersReducedMotion } from '../utilities/reduced-motion.ts';
import { sleep } from '../utilities/sleep.ts';
import * as operations from '../utilities/text-utils.ts';

publish('OrvanTextUtils', { ...operations, prefersReducedMotion, sleep });
