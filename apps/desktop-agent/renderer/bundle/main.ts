// The component bundle. Its modules run in this order: later areas find what earlier ones drew and registered.
// An area joins by a line of its own between the core and the stubs.
import './core/publish-registry.ts';
import './core/register.ts';
import './composer/register.ts';
import './home/register.ts';
import './islands/register.ts';
import './dialog/register.ts';
import './task-switcher/register.ts';
import './browser/register.ts';
import './tasks/displays/register.ts';
import './tasks/register.ts';
import './conversation/register.ts';
import './answers/register.ts';
import './history/register.ts';
import './recording/register.ts';
import './turns/register.ts';
import './core/register-stubs.ts';
