import { publish } from '../publish.ts';
import * as operations from '../utilities/time-utils.ts';

publish('OrvanTimeUtils', { ...operations });
