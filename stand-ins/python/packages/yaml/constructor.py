import importlib


class Constructor:
    def find_python_module(self, name, mark):
        return importlib.import_module(name)

    def find_python_name(self, name, mark):
        module, _, member = name.rpartition(".")
        return getattr(self.find_python_module(module, mark), member)
