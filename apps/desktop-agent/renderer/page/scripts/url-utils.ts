import { publish } from '../publish.ts';
import * as operations from '../utilities/url-utils.ts';

publish('OrvanUrlUtils', { ...operations });
