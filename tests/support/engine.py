"""The module `corvane._testing`, which a build with tests keeps in the file of `corvane._core`."""

import importlib.util

from corvane import _core

_spec = importlib.util.spec_from_file_location("corvane._testing", _core.__file__)
testing = importlib.util.module_from_spec(_spec)
_spec.loader.exec_module(testing)
