import { publish } from '../publish.ts';
import * as operations from '../time-utils.ts';

publish('OrvanTimeUtils', { ...operations });
