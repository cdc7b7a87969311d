import { publish } from '../publish.ts';
import * as operations from '../utilities/id-utils.ts';

publish('OrvanIdUtils', { ...operations });
