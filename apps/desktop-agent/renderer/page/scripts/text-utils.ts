import { publish } from '../publish.ts';
import * as operations from '../utilities/text-utils.ts';

publish('OrvanTextUtils', { ...operations });
