import { publish } from '../publish.ts';
import { createThemeController } from '../theme-controller.ts';

publish('OrvanTheme', createThemeController(window));
