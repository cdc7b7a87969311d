import { publish } from '../publish.ts';
import * as operations from '../text-utils.ts';

publish('OrvanTextUtils', { ...operations });
